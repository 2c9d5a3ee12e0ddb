/*
 * Makes the system open "korvale-editor:" addresses with the given command, for the current user
 * only. Linux gets a desktop file that is made the default handler, Windows gets registry keys,
 * and other platforms are left as they are.
 */
import { execFile } from "node:child_process";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { windowsProgram } from "desktop-shell/main";

const run = promisify(execFile);

/** These have to be escaped in a quoted argument of an "Exec" line, where "%" begins a field code. */
const quoteForDesktopFile = (text: string) =>
	`"${text
		.replace(/[\\"`$]/g, "\\$&")
		.replaceAll("\\", "\\\\")
		.replaceAll("%", "%%")}"`;

async function registerOnLinux(command: string[]): Promise<void> {
	const folder = join(process.env.XDG_DATA_HOME || join(homedir(), ".local/share"), "applications");
	const name = "korvale-editor-address.desktop";
	const file = join(folder, name);
	// A "$" in the command becomes "\$" and then "\\$", because the file format and the quoted
	// argument each take away one level of escaping. "50%" becomes "50%%".
	const content = [
		"[Desktop Entry]",
		"Type=Application",
		"Name=Korvale Editor",
		"NoDisplay=true",
		`Exec=${command.map(quoteForDesktopFile).join(" ")} %u`,
		"MimeType=x-scheme-handler/korvale-editor;",
		"",
	].join("\n");
	// A missing file reads as empty and so counts as different. If nothing has changed, xdg-mime
	// isn't run either, and a handler the user has chosen since stays.
	if ((await readFile(file, "utf8").catch(() => "")) === content) {
		return;
	}
	await mkdir(folder, { recursive: true });
	await writeFile(file, content);
	// Takes the name of the desktop file, not its path, so the file has to be in its folder by
	// now.
	await run("xdg-mime", ["default", name, "x-scheme-handler/korvale-editor"]);
}

async function registerOnWindows(command: string[]): Promise<void> {
	const reg = windowsProgram("reg.exe");
	const key = "HKCU\\Software\\Classes\\korvale-editor";
	// Quotes keep a path with spaces in one piece: "C:\My Apps\k.exe" "%1". Windows puts the
	// address in place of %1.
	const line = [...command, "%1"].map((part) => `"${part}"`).join(" ");
	// Without "/f", reg.exe would ask before it overwrites a value from an earlier start.
	await run(reg, ["add", key, "/ve", "/d", "URL:Korvale Editor", "/f"]);
	await run(reg, ["add", key, "/v", "URL Protocol", "/d", "", "/f"]);
	await run(reg, ["add", `${key}\\shell\\open\\command`, "/ve", "/d", line, "/f"]);
}

/** Registers this application for "korvale-editor:" URLs. On macOS only an application bundle can do that. */
export async function registerScheme(command: string[]): Promise<void> {
	if (process.platform === "linux") {
		await registerOnLinux(command);
	} else if (process.platform === "win32") {
		await registerOnWindows(command);
	}
}
