import { application } from "desktop-shell/page";

export const isDarwin = (): boolean => application.platform === "darwin";

export const isWindows = (): boolean => application.platform === "win32";
