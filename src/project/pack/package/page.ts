// Replaces "desktop-shell/page" outside the editor: there is no window, and nobody to ask.
import { spawn } from "node:child_process";
import { availableParallelism, homedir } from "node:os";
import { dirname } from "node:path";
import { createFiles, fileAccess, provideLocks } from "desktop-shell/node";
import { type BackgroundWorker, CancellationToken } from "korvale-editor-cli";
import { version } from "../../../../package.json";
import { type UploadRequest, uploadProject } from "../upload/upload-project.ts";

export { digests, images, paths } from "desktop-shell/node";

provideLocks();
// Code that shows progress needs `requestAnimationFrame`, which Node doesn't have.
globalThis.requestAnimationFrame ??= (callback) => Number(setTimeout(callback, 0, 0));

export const files = createFiles();
export const application = {
	version,
	platform: process.platform,
	env: process.env,
	processors: availableParallelism(),
	folder: "",
	home: homedir(),
};
export const system = { beep() {}, trash: () => false, openUrl() {}, showItem() {} };
export const messages = {
	send() {},
	/** A project can come from a stranger here as well: nothing beside it is changed, and no link that leads out of it is read. */
	async request(name: string, projectFile: string) {
		if (name === "main:prepare-project") {
			await fileAccess.setProject(dirname(projectFile));
		}
	},
	on: () => () => {},
};
export const currentWindow = { setProgress() {}, setTitle() {} };

export const processes = {
	run(program: string, args: string[], options: { env?: NodeJS.ProcessEnv; cwd?: string } = {}) {
		const child = spawn(program, args, { ...options, stdio: ["ignore", "pipe", "pipe"] });
		const result = new Promise((resolve, reject) => {
			let [stdout, stderr] = ["", ""];
			child.stdout.on("data", (text) => (stdout += text));
			child.stderr.on("data", (text) => (stderr += text));
			child.once("error", reject);
			child.once("close", (code) => resolve({ code, stdout, stderr }));
		});
		return { result, kill: () => child.kill() };
	},
};

const missing = (name: string) => () => {
	throw new Error(`There is no ${name} outside the editor.`);
};
export const workers = {
	/** Runs in this process: uploads are the only job here. */
	start(): BackgroundWorker {
		const token = new CancellationToken();
		const worker: BackgroundWorker = {
			async postMessage(data) {
				const request = data as UploadRequest;
				await fileAccess.setProject(request.projectFolder);
				await uploadProject(request, files.read, (data) => worker.onmessage?.({ data }), token);
			},
			onmessage: null,
			onerror: null,
			terminate: () => token.cancel(),
		};
		return worker;
	},
};
export const terminals = { start: missing("terminal") };
export const modules = { require: missing("plug-in"), forget() {} };
export const watchers = { watch: missing("watcher") };
export const archives = {};
export const dialogs = {};
export const secrets = {};
export const servers = {};
export const installFileUrls = () => {};
