/**
 * The main side of the desktop shell: one Node.js process that drives the user's Chromium.
 *
 *     const shell = await createShell({ name: "korvale-editor", … });
 *     if (!shell) process.exit(0);                          // another instance runs, and was told of this start
 *     const window = await shell.createWindow({ kind: "dashboard", page: "/…/build/pages/dashboard.html", visible: false });
 *     await window.once("ready");
 *     await window.show();
 *
 * What pages may ask for stands in ../messages.ts; one file in services/ answers each subject.
 */
export { followLinks, requireDriveLetter } from "./file-access.ts";
export { listenOnLoopback } from "./http/loopback.ts";
export { isOwnConnection } from "./http/whose-connection.ts";
export type { Accelerator, Menu, MenuItem, MenuRole } from "./menu.ts";
export type { MessageBoxOptions } from "./message-box.ts";
export { isPrivateFolder } from "./private-folder.ts";
export { toCommand, toSpawn } from "./services/batch-files.ts";
export { windowsProgram } from "./services/dialog-programs.ts";
export { readRegularText } from "./services/regular-file.ts";
export { createShell } from "./shell.ts";
export type { Shell, ShellEvents, ShellOptions, ShellWindow, WindowEvents, WindowOptions } from "./types.ts";
