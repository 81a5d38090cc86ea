// Files, timers and the AT parser: one function for each, which prints what the calls have
// answered.
#include "m2m/m2mb/ati/ati.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/hw_tmr.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/format.h"
#include "m2m/sdk/library/module.h"

// Runs five short trials one after another and traces what each call answered, mostly without
// acting on failures. The three for files build on each other: the first leaves a note, the second
// reads it and the third moves it into a folder, so their order must stay. The timer and the AT
// parser answer through callbacks, which the trials wait for with a sleep and a semaphore.
TRACE_SOURCE("services", TC_M2M_USER);

namespace {

// ---- Files

void use_stream() {
    M2MB_FS_FILE_T* file = m2mb_fs_fopen("/note.txt", "w+");
    if (file == nullptr) return;
    m2mb_fs_fputs("one\ntwo\n", file);
    // Writing has left the position at the end, where a read would find nothing.
    m2mb_fs_fseek(file, 0, M2MB_SEEK_SET);
    char line[20] = "";
    // The line end is kept in the line, so the position is then 4; the trace prints three letters
    // to leave it out.
    m2mb_fs_fgets(line, sizeof line, file);
    const int position = m2mb_fs_ftell(file);
    const int closed = m2mb_fs_fclose(file);
    TRACE(LOG, "stream: %.3s, %d, closed %d", line, position, closed);
}

void use_descriptor() {
    M2MB_FS_STAT_T status{};
    const int found = m2mb_fs_stat("/note.txt", &status);
    TRACE(LOG, "status: %d, %u bytes", found, unsigned(status.size));

    const int descriptor = m2mb_fs_open("/note.txt", M2MB_O_RDWR);
    // Three letters are read and the fourth byte stays 0 to end the word.
    char word[4] = "";
    const int read = m2mb_fs_read(descriptor, word, 3);
    const int closed = m2mb_fs_close(descriptor);
    TRACE(LOG, "descriptor: %d %s, closed %d", read, word, closed);

    const int removed = m2mb_fs_unlink("/none");
    // Asked for directly after the failure, before another file call can replace it.
    const std::uint32_t error = m2mb_fs_get_errno_value();
    TRACE(LOG, "missing: %d, error %u", removed, unsigned(error));
}

void use_folder() {
    m2mb_fs_mkdir("/folder", 0660);
    m2mb_fs_rename("/note.txt", "/folder/a");
    M2MB_FS_DIR_T* folder = m2mb_fs_opendir("/folder");
    char names[40] = "";
    int length = 0;
    while (const M2MB_FS_DIRENT_T* entry = m2mb_fs_readdir(folder)) {
        // Each name is printed behind the one before, in the room that is left: "a" adds " a" and
        // moves the end by 2.
        length += module::print(names + length, sizeof names - length, " %s", entry->name);
    }
    const int closed = m2mb_fs_closedir(folder);
    TRACE(LOG, "folder:%s, closed %d", names, closed);
}

// ---- Timers

// Callbacks of timers run in a task of their own: they may call what they like.
void count(M2MB_HWTMR_T* timer, void* expiries) {
    // Counts first and compares then, so the third expiry stops the timer from within its own
    // callback.
    if (++*static_cast<std::uint32_t*>(expiries) == 3) m2mb_hwTmr_stop(timer);
}

void use_timer() {
    // Static, because the timer's task writes to it through the pointer given below.
    static std::uint32_t expiries;
    M2MB_HWTMR_ATTR_T* attr = nullptr;
    // Six selectors come first and then their six values in the same order, with a null for the
    // first, which has none.
    m2mb_hwTmr_setAttrItem(&attr, 6, M2MB_HWTMR_SEL_CMD_CREATE_ATTR, M2MB_HWTMR_SEL_CMD_CALLBACK,
                           M2MB_HWTMR_SEL_CMD_ARGUMENT, M2MB_HWTMR_SEL_CMD_PERIOD,
                           M2MB_HWTMR_SEL_CMD_AUTO_RESTART, M2MB_HWTMR_SEL_CMD_AUTO_START, nullptr,
                           count, &expiries, 20'000, 1, 1);
    M2MB_HWTMR_T* timer = nullptr;
    const M2MB_HWTMR_RESULT made = m2mb_hwTmr_init(&timer, &attr);
    m2mb_os_taskSleep(m2mb_os_ms2ticks(200));
    const M2MB_HWTMR_RESULT stopped = m2mb_hwTmr_stop(timer);  // it has stopped itself
    const M2MB_HWTMR_RESULT deleted = m2mb_hwTmr_deinit(timer);
    TRACE(LOG, "timer: %u, %u times, stopped %u, deleted %u", unsigned(made), unsigned(expiries),
          unsigned(stopped), unsigned(deleted));
}

// ---- The AT parser, asked as a host would

void on_at_event(M2MB_ATI_T*, std::uint32_t event, std::uint16_t, void*, void* done) {
    if (event == M2MB_ATI_IDLE) m2mb_os_sem_put(static_cast<M2MB_OS_SEM_T*>(done));
}

void use_at_interface() {
    M2MB_OS_SEM_ATTR_T* attr = nullptr;
    m2mb_os_sem_setAttrItem(&attr, 1, M2MB_OS_SEM_SEL_CMD_CREATE_ATTR, nullptr);
    M2MB_OS_SEM_T* done = nullptr;
    // Made before the interface is opened, as its callback puts this semaphore.
    m2mb_os_sem_init(&done, &attr);

    M2MB_ATI_T* ati = nullptr;
    const int opened = m2mb_ati_init(&ati, 0, on_at_event, done);
    // 8 is the length with the carriage return that ends the command: seven characters and one.
    const int sent = m2mb_ati_send_cmd(ati, "AT+IFC?\r", 8);
    // Waits five seconds at most. The outcome is only traced, and what has arrived by then is read
    // in any case.
    const M2MB_OS_RESULT_E waited = m2mb_os_sem_get(done, m2mb_os_ms2ticks(5000));
    char answer[200] = "";
    // One byte is held back, so the text still ends in a zero when the answer fills the rest.
    const std::uint32_t length = m2mb_ati_rcv_resp(ati, answer, sizeof answer - 1);
    const int closed = m2mb_ati_deinit(ati);
    for (std::uint32_t i = 0; i < length; ++i) {
        // Line ends become dots to keep the answer on one line of the trace.
        if (answer[i] == '\r' || answer[i] == '\n') answer[i] = '.';
    }
    TRACE(LOG, "at: %d, %d, %u, %s, closed %d", opened, sent, unsigned(waited), answer, closed);
}

}  // namespace

void module_main() {
    use_stream();
    use_descriptor();
    use_folder();
    use_timer();
    use_at_interface();
    TRACE(LOG, "done");
}
