// Brings the images that were built with this program into the flash folder.
#pragma once

#include <string>
#include <vector>

namespace secure {

// Unless "secure/trusted" has this very image under its name, writes it to "/firmware/image/" in
// the file system and then replaces the line. So a file that was removed or damaged stays so until
// its line is deleted. What happens, and what goes wrong, is a line in the log.
void renew_image(const std::string& file_name);

// The same for all images of this build that are not for tests. They all come back where their
// directory is gone, as when somebody has emptied the file system. Before the firmware runs.
void renew_images();

std::vector<std::string> image_paths();  // of these, in the file system
bool is_whole(const char* image_path);   // it is there, as its line has it

}  // namespace secure
