/*
 * Lets an agent list, read and write the script files of the project, and attach them to nodes or
 * detach them. Creating and writing share writeScript, while reading and attaching require a file
 * that exists. The script's key, made from its resolved path, links a file to its entry on a node.
 * Handlers that change a node check that it is still there after waiting for files, and show the
 * change in the editor at the end.
 */
import { application, files, paths } from "desktop-shell/page";
import { Tools } from "korvale";
import { getScripts, putIn, takeOut } from "../../editor/layout/inspector/script/attach.ts";
import type { Editor } from "../../editor/main.tsx";
import { replaceOthers } from "../../project/replace-others.ts";
import type { scriptsTools } from "../descriptions/scripts.ts";
import type { HandlersOf } from "../handler.ts";
import { freePath } from "../new-file.ts";
import { checkIsThere, refuseEditorCamera, resolveEditableNode, resolveNode, toNodeSummary } from "../objects.ts";
import { findInProject, getProjectFolder } from "../project.ts";
import { findAttachment, getAttachedScriptDescription, getScriptKey, resolveScriptPath, sourceFolder } from "../scripts.ts";
import { showChanged } from "../show.ts";

/**
 * A folder gets the same message as a missing file.
 */
async function requireScript(path: unknown): Promise<string> {
	const absolute = await resolveScriptPath(path);
	if (!(await files.stat(absolute))?.isFile) {
		throw new Error(`Script not found: ${path}`);
	}
	return absolute;
}

/** A script that is there already goes to the trash. */
async function writeScript(editor: Editor, path: unknown, text: string): Promise<{ path: string }> {
	const absolute = await resolveScriptPath(path);
	// Refused before the steps below touch the disk.
	if ((await files.stat(absolute))?.isFolder) {
		throw new Error(`"${path}" is a folder.`);
	}
	await files.createFolder(paths.dirname(absolute));
	await freePath(editor, absolute);
	// If the path can't be claimed even after it was freed, the text goes through replaceOthers,
	// with this as the reason.
	if (!(await files.claim(absolute, text))) {
		await replaceOthers(absolute, text, "the script exists already");
	}
	return { path: paths.relative(getProjectFolder(), absolute) };
}

export const scriptsHandlers: HandlersOf<typeof scriptsTools> = {
	async list_scripts() {
		const folder = paths.join(getProjectFolder(), sourceFolder);
		// A project without a source folder has no scripts; that is no error.
		const found = (await files.exists(folder)) ? await findInProject(folder, [".ts", ".tsx"], { nodir: true }) : [];
		return { scripts: found.map((path) => ({ name: paths.basename(path), path: `${sourceFolder}/${path}` })) };
	},

	async create_script(_scene, { path, className }, { editor }) {
		const template = await files.readText(paths.join(application.folder, "assets/class-based-script.ts"));
		// A function, because in a replacement text "$&" would stand for the match: "$&Door" would
		// give "MyScriptComponentDoor".
		const text = className ? template.replace("MyScriptComponent", () => String(className)) : template;
		return writeScript(editor, path, text);
	},

	read_script: async (_scene, { path }) => ({ content: await files.readText(await requireScript(path)) }),

	// The default replaces only a missing content; null is refused below.
	async write_script(_scene, { path, content = "" }, { editor }) {
		if (typeof content !== "string") {
			throw new Error('"content" must be a text.');
		}
		return writeScript(editor, path, content);
	},

	async attach_script(scene, { nodeId, nodeName, path }, { editor }) {
		const node = refuseEditorCamera(resolveEditableNode(scene, nodeId, nodeName));
		const key = getScriptKey(await requireScript(path));
		checkIsThere(node);
		// Nothing waits between this search and putIn, so two calls at once can't both add the
		// script. One that is attached already keeps its entry.
		let script = findAttachment(node, key);
		if (!script) {
			script = { _id: Tools.RandomId(), enabled: true, key };
			putIn(node, script);
		}
		const description = await getAttachedScriptDescription(script);
		checkIsThere(node);
		showChanged(editor, node);
		return { ...toNodeSummary(node), script: description };
	},

	async list_attached_scripts(scene, { nodeId, nodeName }) {
		const scripts = [];
		// One at a time, so the answer keeps the order of the node's list.
		for (const script of getScripts(resolveNode(scene, nodeId, nodeName)) ?? []) {
			scripts.push(await getAttachedScriptDescription(script));
		}
		return { scripts };
	},

	async detach_script(scene, { nodeId, nodeName, path }, { editor }) {
		const node = resolveEditableNode(scene, nodeId, nodeName);
		// The file needn't exist, so a script deleted from disk can still be detached.
		const key = getScriptKey(await resolveScriptPath(path));
		checkIsThere(node);
		const script = findAttachment(node, key);
		if (script) {
			takeOut(node, script);
		}
		showChanged(editor, node);
		return toNodeSummary(node);
	},
};
