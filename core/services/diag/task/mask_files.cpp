// Requests that are kept in files and played at the start: what the host had set, and once only a
// script of its own and what came from the port meanwhile.
#include <array>

#include "core/memory/dsm/dsm.h"
#include "core/services/diag/diagcomm/diagcomm.h"
#include "core/services/diag/diagpkt/dispatch.h"
#include "core/services/diag/event/event.h"
#include "core/services/diag/task/task.h"
#include "core/services/msg/msg.h"
#include "core/services/utils/crc.h"
#include "core/storage/efs/efs.h"
#include "platform/bytes/bytes.h"

namespace {

constexpr std::int32_t kLongestRecord = 16384;

struct MaskFile {
    const char* name;
    int descriptor = -1;
    std::int32_t read_at = 0;
    std::int32_t write_at = 0;

    bool is_open() const { return descriptor > 0; }
};
MaskFile saved{".DIAGCFG"};
MaskFile script{".DIAGIN"};
MaskFile record{".DIAGINTMP"};

diag::Decoder decoder;  // of the first two; the last one goes on as the port does

void close(MaskFile& file) {
    if (efs_close(file.descriptor) != 0) MSG_ERROR("file %d stays open", file.descriptor);
    file.descriptor = -1;
    if (&file != &saved && efs_unlink(file.name) != 0)
        MSG_ERROR("a mask file stays, error %d", *efs_errno_ptr());
}

// One packet; at the end of the file it is closed.
void play(MaskFile& file, diag::Decoder& with, void (*serve)(std::span<const std::uint8_t>)) {
    std::array<std::uint8_t, 256> buffer;
    for (;;) {
        efs_lseek(file.descriptor, file.read_at, 0);
        const int count = efs_read(file.descriptor, buffer.data(), buffer.size());
        if (count <= 0) return close(file);
        std::span<const std::uint8_t> in(buffer.data(), count);
        const auto packet = with.next(in);
        file.read_at += count - static_cast<std::int32_t>(in.size());
        if (!packet.empty()) return serve(packet);
    }
}

// Takes the packet over. A record with a gap would join the halves of two requests: it is dropped.
bool append(dsm_item_type* received) {
    for (; received != nullptr; received = dsm_free_buffer(received)) {
        efs_lseek(record.descriptor, record.write_at, 0);
        if (efs_write(record.descriptor, received->data_ptr, received->used) != received->used) {
            MSG_ERROR("%u bytes of the host are lost", record.write_at + received->used);
            dsm_free_packet(&received);
            if (record.is_open()) close(record);
            record.write_at = 0;
            return false;
        }
        record.write_at += received->used;
    }
    return true;
}

// The port holds back its host when the file is full.
void record_host() {
    while (record.write_at < kLongestRecord) {
        dsm_item_type* received = diagcomm_sio_get_rx();
        if (received == nullptr) return;
        if (!record.is_open()) {
            efs_unlink(record.name);
            record.read_at = record.write_at = 0;
            record.descriptor =
                efs_open(record.name, kEfsReadWrite | kEfsCreate | kEfsExclusive, 0600);
        }
        if (!append(received)) return;
    }
}

void play_beside_host(MaskFile& file) {
    play(file, decoder, [](std::span<const std::uint8_t> packet) {
        diagpkt_process(packet.data(), packet.size());
    });
    if (file.is_open()) return record_host();
    decoder.reset();  // of a packet without an end
}

}  // namespace

bool diag_mask_files_process() {
    static bool opened = false;
    if (!opened) {
        opened = true;
        for (MaskFile* file : {&saved, &script}) file->descriptor = efs_open(file->name, kEfsRead);
    }
    if (saved.is_open()) {
        play_beside_host(saved);
    } else if (script.is_open()) {
        play_beside_host(script);
    } else if (record.is_open()) {
        play(record, diag::host_decoder(), diag::serve_packet);
    } else {
        return false;
    }
    return true;
}

void diag::save_event_switch() {
    std::uint8_t request[4];
    ByteWriter packet(request);
    packet.u8(96);
    packet.u8(event_reporting());
    packet.le16(crc_16_l_calc(request, 16));

    std::uint8_t frame[2 * sizeof request + 1];
    ByteWriter out(frame);
    diagbuf_escape(out, request);
    out.u8(0x7E);
    if (efs_put(saved.name, frame, out.size(), kEfsReadWrite | kEfsCreate, 0600) != 0) {
        MSG_ERROR("the event switch is not saved, error %d", *efs_errno_ptr());
    }
}
