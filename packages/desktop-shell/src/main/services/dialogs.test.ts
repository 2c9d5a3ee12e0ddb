import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { openShell, type TestShell, type TestWindow } from "../../testing/open-shell.ts";

let shell: TestShell;
let page: TestWindow;
let bin: string;
const { PATH, XDG_DATA_HOME } = process.env;

/** Stands first on the search path and answers as the user would. */
function standIn(program: string, script: string): void {
	writeFileSync(join(bin, program), `#!/bin/sh\nprintf '%s\\n' "$@" > '${bin}/${program}.asked'\n${script}\n`, { mode: 0o755 });
}

const asked = (program: string) => readFileSync(join(bin, `${program}.asked`), "utf8").split("\n");

beforeAll(async () => {
	shell = await openShell();
	page = await shell.open();
	bin = join(shell.folder, "bin");
	mkdirSync(bin);
	process.env.PATH = `${bin}${delimiter}${PATH}`;
	process.env.XDG_DATA_HOME = join(shell.folder, "data");
});

beforeEach(() => standIn("zenity", "exit 1"));

afterAll(async () => {
	Object.assign(process.env, { PATH, XDG_DATA_HOME });
	if (XDG_DATA_HOME === undefined) {
		delete process.env.XDG_DATA_HOME;
	}
	await shell?.end();
});

test("a dialog holds its page, while the others go on", async () => {
	standIn("zenity", `while [ ! -e '${bin}/answer' ]; do sleep 0.02; done; echo '/a b/c.scene'`);
	const other = await shell.open();
	const chosen = page.run(({ dialogs }) =>
		dialogs.openFile({ title: "$(x)", filters: [{ name: "Scene", extensions: ["scene", "json"] }] }),
	);
	await expect.poll(() => existsSync(join(bin, "zenity.asked"))).toBe(true);
	expect(await other.run(({ files }) => files.existsSync("/"))).toBe(true);
	await other.window.close();
	writeFileSync(join(bin, "answer"), "");
	expect(await chosen).toBe("/a b/c.scene");
	expect(asked("zenity")).toEqual(
		expect.arrayContaining(["--title=$(x)", "--file-filter=Scene | *.[sS][cC][eE][nN][eE] *.[jJ][sS][oO][nN]"]),
	);
});

test("several files, a folder, and a cancelled dialog", async () => {
	standIn("zenity", "printf '/a\\n/b c\\n'");
	expect(await page.run(({ dialogs }) => dialogs.openFiles())).toEqual(["/a", "/b c"]);
	standIn("zenity", "echo /folder/");
	expect(await page.run(({ dialogs }) => dialogs.openFolder("Where?"))).toBe("/folder");
	standIn("zenity", "exit 1");
	expect(await page.run(({ dialogs }) => [dialogs.openFile(), dialogs.openFiles(), dialogs.openFolder(), dialogs.saveFile()])).toEqual([
		"",
		[],
		"",
		"",
	]);
	standIn("zenity", "echo 'Gtk is broken' >&2; exit 3");
	await expect(page.run(({ dialogs }) => dialogs.openFile())).rejects.toThrow("The file dialog failed (3). Gtk is broken");
});

test("a file saved without its extension gets it, and replaces nothing unasked", async () => {
	const save = () => page.run(({ dialogs }) => dialogs.saveFile({ filters: [{ name: "Material File", extensions: ["material"] }] }));
	standIn("zenity", `case "$*" in *filename*) echo '${shell.folder}/other.material';; *) echo '${shell.folder}/paint';; esac`);
	expect(await save()).toBe(`${shell.folder}/paint.material`);
	writeFileSync(join(shell.folder, "paint.material"), "");
	expect(await save()).toBe(`${shell.folder}/other.material`);
	expect(asked("zenity")).toContain(`--filename=${shell.folder}/paint.material`);
});

test("a dialog begins where the last one with its title has ended", async () => {
	const choose = (title: string, defaultPath?: string) =>
		page.run(({ dialogs }, options) => dialogs.openFile(options), { title, ...(defaultPath && { defaultPath }) });
	const folder = `${shell.folder}/pictures`;
	mkdirSync(folder);
	standIn("zenity", `echo '${folder}/wood.png'`);
	await choose("Import");
	expect(asked("zenity").join()).not.toContain("--filename");
	await choose("Import");
	expect(asked("zenity")).toContain(`--filename=${folder}/`);
	await choose("Import", "stone.png");
	expect(asked("zenity")).toContain(`--filename=${folder}/stone.png`);
	await choose("Import", "/elsewhere/stone.png");
	expect(asked("zenity")).toContain("--filename=/elsewhere/stone.png");
	await choose("Export");
	expect(asked("zenity").join()).not.toContain("--filename");
});

test("a message box answers the pressed button, also where icons are unknown", async () => {
	const question = { kind: "question" as const, title: "Close window", message: "Sure?", buttons: ["Yes", "No"] };
	expect(await shell.shell.showMessageBox(question)).toBe(1);
	standIn("zenity", 'case "$*" in *icon*) exit 255;; esac; exit 0');
	expect(await shell.shell.showMessageBox(question)).toBe(0);
	standIn("zenity", "exit 255");
	expect(await shell.shell.showMessageBox(question)).toBe(1);
});

test("things go to the trash with a record of where they were", async () => {
	const names = ["a\\b.txt", "ü 50%.txt", "folder"];
	for (const name of names) {
		mkdirSync(join(shell.folder, "things"), { recursive: true });
		name === "folder" ? mkdirSync(join(shell.folder, "things", name)) : writeFileSync(join(shell.folder, "things", name), name);
	}
	writeFileSync(join(shell.folder, "things", "b.txt"), "stays");
	const paths = names.map((name) => `${shell.folder}/things/${name}`);
	expect(await page.run(({ system }, paths) => system.trash(paths), paths)).toBe(true);
	expect(readdirSync(join(shell.folder, "things"))).toEqual(["b.txt"]);
	const trash = join(shell.folder, "data", "Trash");
	expect(readdirSync(join(trash, "files")).sort()).toEqual([...names].sort());
	expect(readFileSync(join(trash, "info", "ü 50%.txt.trashinfo"), "utf8")).toMatch(
		/^\[Trash Info\]\nPath=\/.*\/things\/%C3%BC%2050%25\.txt\nDeletionDate=\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\n$/,
	);
	// The same name again gets another path; what is missing is told, and the rest still goes.
	writeFileSync(paths[0]!, "second");
	expect(await page.run(({ system }, paths) => system.trash(paths), [`${shell.folder}/missing`, paths[0]!])).toBe(false);
	expect(readdirSync(join(trash, "files"))).toHaveLength(4);
});

test("only web URLs reach the browser", async () => {
	standIn("xdg-open", "");
	await page.run(async ({ system, files }) => {
		for (const url of ["file:///etc/passwd", "javascript:alert(1)", "korvale-editor://x", "--help", "https://example.com/a?b=$(c)"]) {
			system.openUrl(url);
		}
		await files.exists("/");
	});
	await expect.poll(() => existsSync(join(bin, "xdg-open.asked")) && asked("xdg-open")).toEqual(["https://example.com/a?b=$(c)", ""]);
});

test("the file manager shows an item, or at least its folder", async () => {
	standIn("dbus-send", "exit 1");
	standIn("xdg-open", "");
	await page.run(({ system }) => system.showItem("/a b/c, d.txt"));
	await expect.poll(() => asked("dbus-send")).toContain("array:string:file:///a%20b/c%2C%20d.txt");
	await expect.poll(() => asked("xdg-open")).toEqual(["/a b", ""]);
});

test("credentials go to the system's protected storage, by pipe, and last without one", async () => {
	const keep = `'${bin}/kept'`;
	standIn("secret-tool", `case $1 in store) cat > ${keep};; lookup) cat ${keep};; clear) rm ${keep};; esac`);
	await page.run(({ secrets }) => secrets.write("shop", 'to"ken'));
	expect([readFileSync(join(bin, "kept"), "utf8"), asked("secret-tool").join(" ")]).toEqual(['to"ken', expect.not.stringContaining("ken")]);
	await page.run(({ secrets }) => secrets.remove("shop"));
	expect(await page.run(({ secrets }) => secrets.read("shop"))).toBe(null);
	writeFileSync(join(bin, "kept"), "from last time");
	expect(await page.run(({ secrets }) => secrets.read("other"))).toBe("from last time");
	standIn("secret-tool", "exit 1");
	await page.run(({ secrets }) => secrets.write("shop", "second"));
	expect(await page.run(({ secrets }) => secrets.read("shop"))).toBe("second");
});

test("where a company restricts PowerShell, questions are asked otherwise, and file dialogs tell the reason", async () => {
	const root = process.env.SystemRoot;
	const folder = join(shell.folder, "windows");
	const program = join(folder, "System32/WindowsPowerShell/v1.0/powershell.exe");
	mkdirSync(dirname(program), { recursive: true });
	writeFileSync(program, "#!/bin/sh\ncase $* in *LanguageMode*) exit 3;; esac\n", { mode: 0o755 });
	process.env.SystemRoot = folder;
	const platform = vi.spyOn(process, "platform", "get").mockReturnValue("win32");
	try {
		const question = { kind: "question" as const, title: "Close window", message: "Sure?", buttons: ["Yes", "No"] };
		expect(await shell.shell.showMessageBox({ ...question, askOtherwise: async () => 0 })).toBe(0);
		await expect(page.run(({ dialogs }) => dialogs.openFile())).rejects.toThrow("restricts PowerShell");
	} finally {
		platform.mockRestore();
		root === undefined ? delete process.env.SystemRoot : (process.env.SystemRoot = root);
	}
});
