/*
 * Runs the real menus, command tables and key handling against a fake page and one invented
 * command, "fly-kite". It is added to the File menu and to the table while the file loads; the
 * tests then reach it through the window's menu, the native menu, the keyboard and runCommand, and
 * count its runs in `flights`. The page, the editor and the current activity are shared by the
 * tests, and beforeEach resets just `flights` and `isBlowing`, so other changes last until a test
 * takes them back.
 */
import type { Menu as NativeMenu, ShellWindow } from "desktop-shell/main";
import { application } from "desktop-shell/page";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { Application } from "../main-process/application.ts";
import { setupEditorMenu } from "../main-process/editor-menu.ts";
import { setActivity } from "../tools/activity.ts";
import { getMenuItems, menus } from "../tools/commands.ts";
import { arePressed, describeKeys } from "../tools/keys.ts";
import { clearUndoRedo, registerUndoRedo } from "../tools/undoredo.ts";
import { getAddGroups } from "./commands/add.ts";
import { type Command, getCommandKeys, getCommands, handleCommandKeys, registerCommands, runCommand } from "./commands.ts";
import { getMenus, getNativeMenuOptions } from "./layout/toolbar/menus.ts";
import type { Editor } from "./main.tsx";

const state = vi.hoisted(() => ({ isBlowing: true, isTyping: false }));
/**
 * Hoisted so that window and document exist before the imported modules load. The body is returned
 * because a test changes its pointerEvents.
 */
const page = vi.hoisted(() => {
	const body = { style: { pointerEvents: "" } };
	Object.assign(globalThis, { window: new EventTarget(), document: Object.assign(new EventTarget(), { body }) });
	return body;
});
vi.mock("sonner", () => ({ toast: {} }));
// Importers share this `application` object, so a test that changes its platform or env changes
// them for the code under test, too.
vi.mock("desktop-shell/page", async () => ({
	...(await import("../../packages/desktop-shell/src/page/keys.ts")),
	application: { platform: "linux", env: {} },
	messages: { on() {}, send() {} },
	paths: {},
	files: {},
}));

// Everything but null counts as a text input, so a test can pass an empty object as the focused
// element.
vi.mock("../tools/dom.ts", () => ({ isDomTextInputFocused: () => state.isTyping, isTextInput: (element: unknown) => element !== null }));

const flights: string[] = [];
/**
 * It has no layout.console: isCommandEnabled needs that when isEnabled throws, and the test that
 * provokes this adds one.
 */
const editor = { state: { openedTabs: [] }, props: {}, layout: { graph: { getSelectedNodes: () => [] } } } as unknown as Editor; // the members that these commands use

// All that a command needs: a line in the menu that shows it, and what it does.
menus
	.find(({ title }) => title === "File")!
	.groups.push([{ id: "fly-kite", text: "Fly the Kite", keys: "CommandOrControl+K", isSceneKey: true }]);
/**
 * Has no text or keys of its own: getCommands takes them from the menu line with the same id. That
 * line also brings isSceneKey, without which handleCommandKeys would leave the keys of a menu
 * command to the main process.
 */
const kite: Command = {
	palette: "Scene",
	isEnabled: () => state.isBlowing,
	isChecked: () => flights.length > 0,
	run: () => flights.push("up"),
};
registerCommands({ "fly-kite": kite });

test("while a video is drawn no command runs", () => {
	setActivity("rendering-video");
	runCommand(editor, "fly-kite");
	// Set back before the first expect, so that a failed assertion doesn't leave the other tests
	// without commands.
	setActivity("editing");
	expect(flights).toEqual([]);
	runCommand(editor, "fly-kite");
	expect(flights).toEqual(["up"]);
});

// Also runs before the test above, since hooks are collected before tests start.
beforeEach(() => {
	flights.length = 0;
	state.isBlowing = true;
});

const findInWindow = () =>
	getMenus(editor)
		.find(([title]) => title === "File")![1](null)
		.find((row) => row?.text === "Fly the Kite");

/**
 * Relies on setupEditorMenu calling setMenu before it returns; otherwise the result would be an
 * empty menu.
 */
function readNativeMenu(): NativeMenu {
	let shown: NativeMenu = [];
	const shell = { setMenu: (menu: NativeMenu) => void (shown = menu) };
	setupEditorMenu({ shell, menuOptions: getNativeMenuOptions(editor) } as unknown as Application);
	return shown;
}

function findInNativeMenu(menu = "File", text = "Fly the Kite") {
	return readNativeMenu()
		.find(({ label }) => label === menu)!
		.submenu!.find(({ label, visible = true }) => label === text && visible);
}

/** Whether a command took the keys. */
function press(key: string, keys: Partial<KeyboardEvent> = {}): boolean {
	// handleCommandKeys calls preventDefault right before it runs a command and on no other path,
	// so a call means that the keys were taken.
	const preventDefault = vi.fn();
	const event = { key, ctrlKey: true, metaKey: false, altKey: false, shiftKey: false, ...keys, preventDefault };
	handleCommandKeys(editor, event as unknown as KeyboardEvent);
	return preventDefault.mock.calls.length > 0;
}

test("one line in a menu and one in the table of its topic make a command", () => {
	const row = findInWindow()!;
	expect(row).toMatchObject({ shortcut: "CTRL+K", disabled: false, isChecked: false });
	row.action!();
	expect(findInNativeMenu()!.checked).toBe(true);
	// The native item sends the command's id to the window instead of running it. This fake window
	// does what the page would do on receiving it.
	findInNativeMenu()!.click!({ send: (_: string, id: string) => runCommand(editor, id) } as unknown as ShellWindow);
	expect(press("k")).toBe(true);
	expect(flights).toHaveLength(3);
	expect(getCommands().find(({ palette, text }) => palette === "Scene" && text === "Fly the Kite")).toBeDefined();
});

test("a disabled command never runs, by menu, key or code", () => {
	state.isBlowing = false;
	expect(findInWindow()).toMatchObject({ disabled: true });
	// `disabled` is just a mark on the row; calling its action directly shows that the action
	// checks again.
	findInWindow()!.action!();
	runCommand(editor, "fly-kite");
	expect(press("k")).toBe(false);
	expect(flights).toEqual([]);
});

test("a command only runs for exactly its keys, and not while the user types", () => {
	expect([press("k", { shiftKey: true }), press("k", { ctrlKey: false }), press("k", { metaKey: true })]).toEqual([false, false, false]);
	// Shortcuts pause while the body takes no pointer events.
	page.style.pointerEvents = "none";
	expect(press("k")).toBe(false);
	page.style.pointerEvents = "";
	state.isTyping = true;
	expect(press("k")).toBe(false);
	state.isTyping = false;
	expect(press("K")).toBe(true);
	expect(press("л", { code: "KeyK" }), "on a Russian keyboard").toBe(true);
	// The position of a key stands in for its letter on the Russian keyboard, but not here, where
	// the key types a comma.
	expect(press(",", { code: "KeyK" }), "where a comma is printed on that key").toBe(false);
});

// Columns: the sign in the shortcut, then key, code and shiftKey of the event, then the keyboard,
// which just names the case. "+" counts as "=", with or without Shift. French Digit0 types "à" and
// still matches 0 by its position, whereas Digit6 types "-" and must match that sign, not 6.
test.each([
	["=", "=", "Equal", false, "American"],
	["=", "+", "Equal", true, "American, with Shift"],
	["=", "+", "BracketRight", false, "German"],
	["=", "+", "NumpadAdd", false, "number pad"],
	["0", "à", "Digit0", false, "French"],
	["-", "-", "Digit6", false, "French"],
])("Ctrl and %j are pressed by %j on %s (%s: %s)", (sign, key, code, shiftKey) => {
	const event = { key, code, shiftKey, ctrlKey: true, metaKey: false, altKey: false } as KeyboardEvent;
	expect(arePressed({ keys: `CommandOrControl+${sign}` }, event)).toBe(true);
	expect(arePressed({ keys: "CommandOrControl+6" }, event)).toBe(false);
});

test("on macOS, the key called delete removes, too", () => {
	const press = (key: string) => arePressed({ keys: "Delete" }, { key, code: key } as KeyboardEvent); // no other key is held
	expect([press("Delete"), press("Backspace")]).toEqual([true, false]);
	application.platform = "darwin";
	onTestFinished(() => {
		application.platform = "linux";
	});
	expect([press("Delete"), press("Backspace")]).toEqual([true, true]);
});

test("menus offer what is possible when they open, and one command that fails takes no other with it", () => {
	const lines: string[] = [];
	Object.assign(editor.layout, { console: { error: (line: string) => lines.push(line) } });
	// Built once for the whole test: each title maps to a function that lists the rows when
	// called, so later changes of activity or undo history still show.
	const menus = new Map(getMenus(editor));
	const isOn = (title: string, text: string, focused: Element | null = null) => {
		const rows = menus.get(title)!(focused).flatMap((row) => [row, ...(row?.rows ?? [])]);
		return !rows.find((row) => row?.text === text)!.disabled;
	};
	const isAnyOn = () => [isOn("Add", "Transform Node"), isOn("Preview", "720p"), isOn("Edit", "Undo"), isOn("Edit", "Paste")];
	registerUndoRedo({ undo() {}, redo() {} });
	expect(isAnyOn()).toEqual([true, true, true, true]);
	setActivity("running");
	expect(isAnyOn()).toEqual([false, false, false, true]);
	setActivity("editing");
	clearUndoRedo();
	expect(isAnyOn()).toEqual([true, true, false, true]);
	// Undo then belongs to the text, so the empty history of the scene doesn't disable it.
	expect(isOn("Edit", "Undo", {} as Element), "while a text is typed").toBe(true);

	registerCommands({
		"fly-kite": {
			isEnabled() {
				throw new Error("no weather");
			},
			run: () => flights.push("up"),
		},
	});
	// Registering an id again replaces its command, which brings the working one back even if an
	// assertion fails.
	onTestFinished(() => registerCommands({ "fly-kite": kite }));
	expect([isOn("File", "Fly the Kite"), isOn("File", "Save")]).toEqual([false, true]);
	expect(press("k")).toBe(false);
	expect([flights, lines[0]]).toEqual([[], expect.stringContaining("no weather")]);
});

// The third column is the expected check mark; undefined means that the line is absent.
test.each([
	[false, false, undefined],
	[true, false, false],
	[true, true, true],
])("experimental features %s, assistant open %s: both menus say so", (enableExperimentalFeatures, assistantOpen, mark) => {
	Object.assign(editor.state, { enableExperimentalFeatures, assistantOpen });
	const inWindow = getMenus(editor)
		.find(([title]) => title === "Views")![1](null)
		.find((row) => row?.text === "AI Assistant");
	const native = findInNativeMenu("Views", "AI Assistant");
	// A native item may lack `checked`, which counts as false, while a missing item stays
	// undefined. So both menus compare alike.
	expect([inWindow?.isChecked, native && (native.checked ?? false)]).toEqual([mark, mark]);
});

test('the menu "Help" has the pages that the installation knows, and is absent without any', () => {
	const list = () => getMenus(editor).find(([title]) => title === "Help")?.[1](null);
	const listNative = () => readNativeMenu().find(({ label }) => label === "Help")?.submenu;
	onTestFinished(() => void delete application.env["HELP_PAGES"]);
	// A page with an empty address counts as unknown, so both cases leave the menu without lines.
	for (const pages of [{}, { editor: "", forum: "" }]) {
		application.env["HELP_PAGES"] = JSON.stringify(pages);
		expect([list(), listNative()]).toEqual([undefined, undefined]);
	}
	application.env["HELP_PAGES"] = JSON.stringify({ editor: "", forum: "https://forum.example" });
	expect(list()).toEqual([expect.objectContaining({ text: "Korvale Forum..." })]);
	expect(listNative()!.filter(({ separator, visible = true }) => !separator && visible)).toEqual([
		expect.objectContaining({ label: "Korvale Forum..." }),
	]);
});

test("every line of the menus does something, every command has a text, and no two have the same keys", () => {
	const known = new Set(getCommands().map(({ id }) => id));
	expect(getMenuItems().filter(({ id, role }) => !known.has(id) && !role)).toEqual([]);
	// getCommands falls back to the id where neither the menu nor the command gives a text, so
	// equality reveals a missing one.
	expect(getCommands().filter(({ id, text }) => id === text)).toEqual([]);
	const keys = getCommands().flatMap(({ keys, macKeys }) => [keys, macKeys].filter(Boolean));
	expect(keys).toEqual([...new Set(keys)]);
	expect(["focus-selection", "copy", "cut", "paste"].map(getCommandKeys)).toEqual(["CTRL+F", "CTRL+C", "CTRL+X", "CTRL+V"]);
	expect(describeKeys({ keys: "Shift+ArrowLeft" })).toBe("SHIFT+←");
});

test("what can be added stands in one order in all menus, kinds that belong together in one group", () => {
	// A group with a submenu is listed by the submenu's name, others by the texts of their
	// commands.
	const list = (options?: Parameters<typeof getAddGroups>[0]) =>
		getAddGroups(options).map(({ commands, menu }) => menu ?? commands.map(({ text }) => text).join(", "));
	const lights = "Point Light, Directional Light, Spot Light, Hemispheric Light";
	const cameras = "Free Camera, Arc Rotate Camera";
	const sprites = "Sprite Manager, Sprite Map Node";
	expect(list()).toEqual(["Transform Node", "Meshes", lights, cameras, sprites]);
	const particles = "Particle System, GPU Particle System";
	const all = [lights, "Transform Node", "Meshes", cameras, particles, "Sound Node", sprites];
	// Offering everything adds the particle systems and the sound node, which the default list
	// leaves out.
	expect(list({ lightsFirst: true, isOffered: () => true })).toEqual(all);
});
