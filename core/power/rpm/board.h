// This board's resources that no driver of ours stands behind.
#pragma once

void rpm_define_board();
