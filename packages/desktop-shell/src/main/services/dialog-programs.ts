// The system's own dialog programs: how to run each of them, always with a list of arguments.
import { statSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import type { DialogOptions } from "../../messages.ts";
import { findProgram } from "./find-program.ts";

export type FileDialogKind = "openFile" | "openFiles" | "openFolder" | "saveFile";

export interface Question {
	kind: "question" | "info" | "warning" | "error";
	title: string;
	message: string;
	buttons: string[];
	icon?: string;
}

export interface Command {
	program: string;
	args: string[];
	input?: string;
	env?: Record<string, string>;
}

/**
 * Builds commands without running them. Whoever runs the one from question() hands its result to
 * pressed() of the same program, since the meaning of exit codes differs between them.
 */
export interface DialogProgram {
	/** Prints one path per line. */
	files(kind: FileDialogKind, options: DialogOptions): Command;
	question(question: Question): Command;
	/** Index of the pressed button; undefined when the box was closed. */
	pressed(result: { code: number; stdout: string }, buttons: string[]): number | undefined;
}

/**
 * A path that doesn't exist counts as no folder instead of throwing, as is usual for a file yet to
 * be saved.
 */
const isFolder = (path: string) => statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;

/** The path of a folder has to end with a separator, or the dialogs take its name for that of a file. */
const toStartFolder = (path: string) => (isFolder(path) && !path.endsWith("/") ? `${path}/` : path);

/** What is suggested: a folder, a file in one, or only a name. */
function splitPath(path: string): { folder: string; name: string } {
	if (path === "" || isFolder(path)) {
		return { folder: path, name: "" };
	}
	// "/home/me/Box.json" becomes "/home/me" and "Box.json". For "Box.json" alone dirname would
	// answer ".", so the folder stays empty.
	return { folder: /[/\\]/.test(path) ? dirname(path) : "", name: basename(path) };
}

/**
 * "json" becomes "*.json", while "*" stays as it is and matches names without an extension too.
 */
const patterns = (extensions: string[]) => extensions.map((extension) => (extension === "*" ? "*" : `*.${extension}`));

/** zenity distinguishes "JPG" from "jpg". */
const inAnyCase = (pattern: string) => pattern.replace(/[a-z]/gi, (letter) => `[${letter.toLowerCase()}${letter.toUpperCase()}]`);

const zenity: DialogProgram = {
	files(kind, { title, filters = [], defaultPath }) {
		// A line break in place of zenity's own "|", which may be part of a file's name.
		const args = ["--file-selection", "--separator=\n"];
		if (title) {
			args.push(`--title=${title}`);
		}
		if (defaultPath) {
			args.push(`--filename=${toStartFolder(defaultPath)}`);
		}
		args.push(
			...{ openFile: [], openFiles: ["--multiple"], openFolder: ["--directory"], saveFile: ["--save", "--confirm-overwrite"] }[kind],
		);
		// The first "|" ends the filter's name, so the name itself must not contain one. "Images"
		// with "png" becomes "Images | *.[pP][nN][gG]".
		args.push(
			...filters.map(
				({ name, extensions }) => `--file-filter=${name.replaceAll("|", " ")} | ${patterns(extensions).map(inAnyCase).join(" ")}`,
			),
		);
		return { program: "zenity", args };
	},
	question({ kind, title, message, buttons, icon }) {
		const [first = "OK", second] = buttons;
		// A second button needs the question box, whatever the kind, as the others have no cancel
		// button to label. Without "--no-markup", a "<" or "&" in the message would be read as
		// markup.
		const args = [`--${second ? "question" : kind}`, "--no-markup", `--title=${title}`, `--text=${message}`, `--ok-label=${first}`];
		if (second) {
			args.push(`--cancel-label=${second}`);
		}
		if (icon) {
			args.push(`--window-icon=${icon}`);
		}
		return { program: "zenity", args };
	},
	// Code 0 is the first button and 1 the second; other codes are no answer.
	pressed: ({ code }) => (code === 0 ? 0 : code === 1 ? 1 : undefined),
};

const kdialog: DialogProgram = {
	files(kind, { title, filters = [], defaultPath }) {
		const verb = {
			openFile: "--getopenfilename",
			openFiles: "--getopenfilename",
			openFolder: "--getexistingdirectory",
			saveFile: "--getsavefilename",
		}[kind];
		const args = title ? ["--title", title] : [];
		// Both are needed: the first allows several files, the second prints each on a line of its
		// own.
		if (kind === "openFiles") {
			args.push("--multiple", "--separate-output");
		}
		// The start folder comes before the filter and can't be left out, or the filter would be
		// taken for it. So "." fills its place.
		args.push(verb, toStartFolder(defaultPath ?? "."));
		if (kind !== "openFolder" && filters.length > 0) {
			// One filter per line, such as "Images (*.png *.jpg)".
			args.push(filters.map(({ name, extensions }) => `${name} (${patterns(extensions).join(" ")})`).join("\n"));
		}
		return { program: "kdialog", args };
	},
	question({ kind, title, message, buttons }) {
		const [first = "OK", second] = buttons;
		// Two buttons need a yes/no box, which has a variant for warnings. With one button, the
		// kind selects the box.
		const verb = second
			? kind === "warning"
				? "--warningyesno"
				: "--yesno"
			: { question: "--msgbox", info: "--msgbox", warning: "--sorry", error: "--error" }[kind];
		const labels = second ? ["--yes-label", first, "--no-label", second] : [];
		return { program: "kdialog", args: ["--title", title, ...labels, verb, message] };
	},
	pressed: ({ code }) => (code === 0 ? 0 : code === 1 ? 1 : undefined),
};

// The scripts below never change. Values from outside are passed as arguments or environment variables, never as code.

const appleFiles = `
on run {kind, prompt, place, fileName, types}
	set AppleScript's text item delimiters to linefeed
	set typeList to text items of types
	if place is not "" then set startFolder to POSIX file place as alias
	if kind is "openFolder" then
		if place is "" then
			return POSIX path of (choose folder with prompt prompt)
		end if
		return POSIX path of (choose folder with prompt prompt default location startFolder)
	else if kind is "saveFile" then
		if place is "" then
			return POSIX path of (choose file name with prompt prompt default name fileName)
		end if
		return POSIX path of (choose file name with prompt prompt default name fileName default location startFolder)
	end if
	if types is "" then
		if place is "" then
			set found to choose file with prompt prompt with multiple selections allowed
		else
			set found to choose file with prompt prompt default location startFolder with multiple selections allowed
		end if
	else if place is "" then
		set found to choose file with prompt prompt of type typeList with multiple selections allowed
	else
		set found to choose file with prompt prompt of type typeList default location startFolder with multiple selections allowed
	end if
	set answer to {}
	repeat with one in found
		set end of answer to POSIX path of one
	end repeat
	return answer as text
end run`;

/**
 * The arguments are the title, the message, then the buttons, of which the first is the default.
 * AppleScript's dialogs take three buttons at most.
 */
const appleQuestion = `
on run argv
	set theButtons to items 3 thru -1 of argv
	set answer to display dialog (item 2 of argv) with title (item 1 of argv) buttons theButtons default button 1
	return button returned of answer
end run`;

const appleScript: DialogProgram = {
	files(kind, { title = "", filters = [], defaultPath = "" }) {
		const { folder, name } = splitPath(defaultPath);
		// "*" is no type that AppleScript knows. If nothing is left, the script asks without types
		// and offers all files.
		const types = filters.flatMap(({ extensions }) => extensions).filter((extension) => extension !== "*");
		// The order has to match the script's "on run" list, so missing values are passed as empty
		// texts. The script splits the types at line breaks, and joins the chosen paths with them.
		return { program: "/usr/bin/osascript", args: ["-e", appleFiles, kind, title, folder, name, types.join("\n")] };
	},
	question({ title, message, buttons }) {
		return { program: "/usr/bin/osascript", args: ["-e", appleQuestion, title, message, ...buttons] };
	},
	// The script prints the label of the pressed button, with a line break that has to go before
	// the comparison. A cancelled dialog ends with an error code, so it has no index.
	pressed: ({ code, stdout }, buttons) => (code === 0 ? buttons.indexOf(stdout.trim()) : undefined),
};

/** Companies restrict PowerShell to its simplest commands, and it then refuses the types that the scripts below need. */
const restrictedCode = 3;
/**
 * Runs before the rest of each script, so that a restricted PowerShell ends with this code instead
 * of with errors about types.
 */
const leaveRestricted = `if ($ExecutionContext.SessionState.LanguageMode -ne 'FullLanguage') { exit ${restrictedCode} }\n`;

/**
 * Asks for the platform as well, since the code has this meaning for the PowerShell scripts alone.
 */
export const isRestricted = (code: number) => process.platform === "win32" && code === restrictedCode;

/**
 * Windows Forms' dialogs need the single-threaded mode of "-STA". "-NoProfile" keeps the user's
 * own start scripts from printing into the answer.
 */
export const powerShellCommand = (script: string): Command => ({
	program: windowsProgram("WindowsPowerShell/v1.0/powershell.exe"),
	args: ["-NoProfile", "-STA", "-Command", leaveRestricted + script],
});

/**
 * The encoding is set first, so that paths with letters beyond ASCII can be read as UTF-8. The
 * invisible owner is topmost to keep the dialog from opening behind other windows. A cancelled
 * dialog prints nothing and still ends with 0, so an empty output is the sign for it.
 */
const powerShellFiles = `
[Console]::OutputEncoding = [Text.Encoding]::UTF8
Add-Type -AssemblyName System.Windows.Forms
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
if ($env:SHELL_DIALOG_KIND -eq 'openFolder') {
	$dialog = New-Object Windows.Forms.FolderBrowserDialog
	$dialog.Description = $env:SHELL_DIALOG_TITLE
	if ($env:SHELL_DIALOG_FOLDER) { $dialog.SelectedPath = $env:SHELL_DIALOG_FOLDER }
	if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.SelectedPath }
} else {
	if ($env:SHELL_DIALOG_KIND -eq 'saveFile') { $dialog = New-Object Windows.Forms.SaveFileDialog } else { $dialog = New-Object Windows.Forms.OpenFileDialog }
	if ($env:SHELL_DIALOG_KIND -eq 'openFiles') { $dialog.Multiselect = $true }
	$dialog.Title = $env:SHELL_DIALOG_TITLE
	$dialog.Filter = $env:SHELL_DIALOG_FILTER
	if ($env:SHELL_DIALOG_FOLDER) { $dialog.InitialDirectory = $env:SHELL_DIALOG_FOLDER }
	if ($env:SHELL_DIALOG_NAME) { $dialog.FileName = $env:SHELL_DIALOG_NAME }
	if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.FileNames }
}`;

/**
 * The answer travels as the exit code: 0 for "Yes" or "OK", 1 for anything else.
 */
const powerShellQuestion = `
Add-Type -AssemblyName System.Windows.Forms
$answer = [Windows.Forms.MessageBox]::Show($env:SHELL_DIALOG_MESSAGE, $env:SHELL_DIALOG_TITLE, $env:SHELL_DIALOG_BUTTONS, $env:SHELL_DIALOG_ICON)
if ($answer -in 'Yes', 'OK') { exit 0 } else { exit 1 }`;

const powerShell: DialogProgram = {
	files(kind, { title = "", filters = [], defaultPath = "" }) {
		const { folder, name } = splitPath(defaultPath);
		// The script reads its values from these variables. Name and patterns alternate in the
		// filter, as in "Images|*.png;*.jpg|All|*", so a "|" in a name would shift all that
		// follows. Within that callback, "name" is the filter's, not the file's.
		return {
			...powerShellCommand(powerShellFiles),
			env: {
				SHELL_DIALOG_KIND: kind,
				SHELL_DIALOG_TITLE: title,
				SHELL_DIALOG_FOLDER: folder.replaceAll("/", "\\"),
				SHELL_DIALOG_NAME: name,
				SHELL_DIALOG_FILTER: filters
					.map(({ name, extensions }) => `${name.replaceAll("|", " ")}|${patterns(extensions).join(";")}`)
					.join("|"),
			},
		};
	},
	question({ kind, title, message, buttons }) {
		// A message box has fixed sets of buttons: the number of labels decides between "YesNo"
		// and "OK", and their texts aren't passed on.
		return {
			...powerShellCommand(powerShellQuestion),
			env: {
				SHELL_DIALOG_TITLE: title,
				SHELL_DIALOG_MESSAGE: message,
				SHELL_DIALOG_BUTTONS: buttons.length > 1 ? "YesNo" : "OK",
				SHELL_DIALOG_ICON: { question: "Question", info: "Information", warning: "Warning", error: "Error" }[kind],
			},
		};
	},
	// With "YesNo", 0 is the first button and 1 the second.
	pressed: ({ code }) => (code === 0 ? 0 : 1),
};

/**
 * A full path, so that no program of the same name in the working folder or in PATH is started
 * instead. The defaults apply if neither variable is set.
 */
export const windowsProgram = (name: string) => join(process.env.SystemRoot ?? process.env.WINDIR ?? "C:\\Windows", "System32", name);

/** Zero is an answer, one is "Cancel". macOS has one code for all, and names the cancelled dialog's own number. */
export const hasFailed = ({ code, stderr }: { code: number; stderr: string }) =>
	code > 1 || (process.platform === "darwin" && code === 1 && !stderr.includes("(-128)"));

/** Checked each time: a program may be installed while the application runs. */
export function findDialogProgram(): DialogProgram {
	// The platform is asked at each call too, which lets tests fake it.
	if (process.platform === "darwin") {
		return appleScript;
	}
	if (process.platform === "win32") {
		return powerShell;
	}
	// Prefers the dialogs that fit the desktop, and falls back to the other program if that one
	// isn't installed.
	const order = /kde/i.test(process.env.XDG_CURRENT_DESKTOP ?? "") ? [kdialog, zenity] : [zenity, kdialog];
	const names = new Map([
		[zenity, "zenity"],
		[kdialog, "kdialog"],
	]);
	// The map holds both programs of either order, so the lookup can't come back empty.
	const found = order.find((program) => findProgram(names.get(program)!));
	if (!found) {
		throw new Error("No dialog can be shown: neither zenity nor kdialog is installed. Debian's package is zenity.");
	}
	return found;
}
