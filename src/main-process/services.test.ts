import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import type { Menu, Shell, ShellWindow } from "desktop-shell/main";
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { type Application, createApplication } from "./application.ts";
import { findProjectFile, openProject, trustProject } from "./projects.ts";
import { announceUpdate } from "./updates.ts";
import { sendUsageHook } from "./usage-hooks.ts";

// What an installation may be told to send and to ask for.

const requests: { url?: string; type?: string; body: string }[] = [];
let release = { version: "5.10.0", page: "https://releases.example/5.10" };
const server = createServer(async (request, response) => {
	let body = "";
	for await (const chunk of request) {
		body += chunk;
	}
	requests.push({ url: request.url, type: request.headers["content-type"], body });
	response.end(JSON.stringify(release));
});
let url = "";

beforeAll(async () => {
	await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
	url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => void server.close());
beforeEach(() => void requests.splice(0));

const showMessageBox = vi.fn(async () => 0);
const openUrl = vi.fn();

function install(settings: { usageEndpoint?: string; updateFeed?: string }, isPackaged = true): Application {
	// The services use no more of the shell than this.
	const shell = { options: { isPackaged, version: "5.9.3" }, showMessageBox, openUrl } as unknown as Shell;
	return createApplication(shell, { usageEndpoint: "", updateFeed: "", sketchfabClientId: "", materialSnippets: "", ...settings }, "");
}

test("usage is told to a configured endpoint, by installed applications only", async () => {
	sendUsageHook(install({}), "launch", "nobody hears this");
	sendUsageHook(install({ usageEndpoint: url }, false), "launch", "nor this");
	sendUsageHook(install({ usageEndpoint: url }), "project", "Project opened");
	await vi.waitFor(() => expect(requests).toHaveLength(1));
	expect(requests).toEqual([{ url: "/api/hooks/project", type: "application/json", body: '{"content":"Project opened"}' }]);
});

test("a newer release is announced, and its page opened when the user wants it", async () => {
	await announceUpdate(install({}));
	expect(requests).toEqual([]);

	await announceUpdate(install({ updateFeed: url }));
	expect(showMessageBox).toHaveBeenCalledWith(expect.objectContaining({ message: "Korvale Editor 5.10.0 is available." }));
	expect(openUrl).toHaveBeenCalledWith("https://releases.example/5.10");

	release = { ...release, version: "5.9.3" };
	await announceUpdate(install({ updateFeed: url }));
	expect(showMessageBox).toHaveBeenCalledTimes(1);
});

test("a yes to one project isn't one to the project that the window shows meanwhile", async () => {
	const application = install({});
	const window = { trustProject: vi.fn() } as unknown as ShellWindow;
	application.shownProjects.set(window, `${tmpdir()}/project.kvleditor`);
	await expect(trustProject(application, window, process.cwd())).rejects.toThrow("is not open in this window");
	expect(window.trustProject).not.toHaveBeenCalled();
	await trustProject(application, window, tmpdir());
	expect(window.trustProject).toHaveBeenCalled();
});

test.each([
	["linux", "/home/me/game/project.kvleditor"],
	["win32", "/home/me/Game/project.kvleditor"],
	["darwin", "/home/me/Game/project.kvleditor"],
] as const)("%s: a project that is open is found under %s", async (platform, found) => {
	vi.spyOn(process, "platform", "get").mockReturnValue(platform);
	onTestFinished(() => void vi.restoreAllMocks());
	const application = install({});
	application.openedProjects = ["/home/me/Game/project.kvleditor"];
	expect(await findProjectFile(application, "/home/me/game/project.kvleditor")).toBe(found);
});

test("after a project that can't be opened, the keys are the dashboard's again", async () => {
	const application = install({});
	const setMenu = vi.fn<(menu: Menu) => void>();
	Object.assign(application.shell, { setMenu, broadcast() {} });
	application.dashboard = Promise.resolve({ async show() {}, async focus() {} } as unknown as ShellWindow); // it has the focus already
	const print = vi.spyOn(console, "error").mockReturnValue();
	onTestFinished(() => print.mockRestore());
	await openProject(application, `${tmpdir()}/missing/project.kvleditor`);
	expect(print).toHaveBeenCalledWith(expect.stringContaining("can't be opened"));
	const listItems = (menu: Menu) => menu.flatMap(({ submenu = [] }) => submenu.map(({ label }) => label));
	expect(setMenu.mock.calls.map(([menu]) => listItems(menu).includes("New Project..."))).toEqual([false, true]);
});
