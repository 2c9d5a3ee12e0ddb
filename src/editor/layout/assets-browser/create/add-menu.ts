/*
 * Lists what can be created below "assets" and "src", and holds the functions that create it.
 * getAddGroups picks the lists by folder and turns their tuples into menu entries, which all
 * report failures in the same way. The content of a new asset comes from an object that is
 * serialized, from a literal or from a template, and then goes to createJsonAsset or createAsset.
 * Objects that need a scene take the way through describe, which requires an open viewport.
 */
import { application, files, paths } from "desktop-shell/page";
import { type Material, NodeParticleSystemSet, type Scene } from "korvale";
import { AdvancedDynamicTexture } from "korvale-gui";
import { assetEditors } from "../../../../assets/asset-editors.ts";
import { toJson } from "../../../../assets/new-asset.ts";
import { toFileName } from "../../../../tools/assets/file-name.ts";
import { UniqueNumber } from "../../../../tools/tools.ts";
import { showPrompt } from "../../../../ui/dialog.tsx";
import type { MenuEntry } from "../../../../ui/menu-groups.tsx";
import { libraryMaterialCommands, materialCommands } from "../../../commands/add.ts";
import { tellFailure } from "../../../tell-failure.ts";
import type { EditorAssetsBrowser } from "../assets-browser.tsx";
import { createAsset, createJsonAsset } from "./create.ts";
import { addScene } from "./scene.ts";
import { hasSnippets, loadSnippet, parseSnippet } from "./snippet.ts";

/** With a list of others it is a submenu. What can't be had is disabled. */
type Entry = [text: string, create: Entry[] | ((browser: EditorAssetsBrowser) => Promise<unknown>), isDisabled?: boolean];

/**
 * Binds the command's make function to addMaterial, so that the command yields a file rather than
 * an object that stays in the scene.
 */
const toEntry = ({ text, make }: (typeof materialCommands)[number]): Entry => [text, (browser) => addMaterial(browser, make)];

/** What can be made below "assets", in groups. */
const getAssetEntries = (browser: EditorAssetsBrowser): Entry[][] => {
	const isExperimental = browser.props.editor.state.enableExperimentalFeatures;
	return [
		[["Scene", addScene]],
		materialCommands.map(toEntry),
		[["Node Material From Snippet...", addNodeMaterialFromSnippet, !hasSnippets()]],
		[["Materials Library", libraryMaterialCommands.map(toEntry)]],
		[["Node Particle System", addNodeParticleSystem]],
		[["Navmesh", addNavmesh]],
		assetEditors.cinematic && isExperimental ? [["Cinematic", addCinematic]] : [],
		isExperimental ? [["Ragdoll", addRagdoll]] : [],
		[["Fullscreen GUI", addFullScreenGUI]],
	];
};

const scriptEntries: Entry[][] = [
	[
		["Class-based Script", (browser) => addScript(browser, "class-based-script.ts")],
		["Function-based Script", (browser) => addScript(browser, "function-based-script.ts")],
	],
];

/** What the "Add" menu offers in the browsed folder. */
export function getAddGroups(browser: EditorAssetsBrowser): MenuEntry[][] {
	const groups = browser.isAssetsFolder() ? getAssetEntries(browser) : browser.isSrcFolder() ? scriptEntries : [];
	// A list calls toMenu again for its entries and becomes a submenu with a single group; a
	// function becomes an entry that runs it.
	const toMenu = ([text, create, isDisabled = false]: Entry): MenuEntry =>
		Array.isArray(create)
			? { text, groups: [create.map(toMenu)] }
			: {
					text,
					isDisabled,
					run: () => create(browser).catch((error) => tellFailure(browser.props.editor, error, `"${text}" could not be added: `)),
				};
	return groups.map((group) => group.map(toMenu));
}

/** Objects that are only made to be written down leave the scene at once. */
function describe<T extends { dispose(): void }, R>(make: (scene: Scene) => T, browser: EditorAssetsBrowser, write: (object: T) => R): R {
	const { scene } = browser.props.editor.layout.preview;
	if (!scene) {
		throw new Error("the viewport is not ready yet");
	}
	const object = make(scene);
	try {
		// write has to finish synchronously. If it returned a promise, the object would be
		// disposed of while the promise was still at work.
		return write(object);
	} finally {
		// This also runs when write throws, so a failed serialization leaves nothing behind in the
		// scene.
		object.dispose();
	}
}

async function addMaterial(browser: EditorAssetsBrowser, make: (scene: Scene) => Material) {
	// Without a scene describe throws, but inside an async function that is a rejection, which the
	// catch in toMenu reports.
	const record = describe(make, browser, (material) => material.serialize());
	await createJsonAsset(browser, toFileName(record.name || "New Node Material"), ".material", record);
}

async function addNodeMaterialFromSnippet(browser: EditorAssetsBrowser) {
	const id = await showPrompt("Snippet Id", "Enter the Node Material Snippet Id you want to import");
	// Cancelling the prompt or entering only spaces ends here, without an asset or a message.
	if (id?.trim()) {
		// Loaded beforehand, because describe calls its make function synchronously and can't wait
		// for a download.
		const snippet = await loadSnippet(id);
		await addMaterial(browser, (scene) => parseSnippet(snippet, scene));
	}
}

async function addNodeParticleSystem(browser: EditorAssetsBrowser) {
	const set = new NodeParticleSystemSet("New Node Particle System Set");
	set.setToDefault();
	// The spread comes last: if serialize returns an id or uniqueId of its own, that one wins. No
	// scene is involved, so this works before the viewport is ready.
	await createJsonAsset(browser, set.name, ".npss", { id: set.id, uniqueId: UniqueNumber.Get(), ...set.serialize() });
}

async function addFullScreenGUI(browser: EditorAssetsBrowser) {
	const make = (scene: Scene) => AdvancedDynamicTexture.CreateFullscreenUI("New GUI", true, scene);
	// Here the spread comes first, so uniqueId, content and guiType replace fields of the same
	// name from serialize.
	const record = describe(make, browser, (gui) => ({
		...gui.serialize(),
		uniqueId: UniqueNumber.Get(),
		content: gui.serializeContent(),
		guiType: "fullscreen",
	}));
	await createJsonAsset(browser, "New GUI", ".gui", record);
}

const addCinematic = (browser: EditorAssetsBrowser) =>
	createJsonAsset(browser, "New Cinematic", ".cinematic", {
		name: "New Cinematic",
		tracks: [],
		framesPerSecond: 60,
		outputFramesPerSecond: 60,
	});

const addRagdoll = (browser: EditorAssetsBrowser) =>
	createJsonAsset(browser, "New Ragdoll", ".ragdoll", { rootNodeId: "", scalingFactor: 100, runtimeConfiguration: [] });

/** Heights and widths count cells: 10 units of the scene each. */
const navMeshParameters = { ch: 1, cs: 10, walkableHeight: 1, walkableRadius: 1, keepIntermediates: true };

/**
 * A navmesh is a folder with a configuration in it, so it needs its own writer instead of
 * createJsonAsset.
 */
const addNavmesh = (browser: EditorAssetsBrowser) =>
	createAsset(browser, "New NavMesh", ".navmesh", async (path) => {
		// The folder has to exist before config.json can be written into it.
		await files.createFolder(path);
		await files.write(paths.join(path, "config.json"), toJson({ navMeshParameters, staticMeshes: [], obstacleMeshes: [] }));
	});

async function addScript(browser: EditorAssetsBrowser, template: string) {
	// Read before anything is created: if the template can't be read, no empty script is left in
	// the folder.
	const text = await files.readText(paths.join(application.folder, "assets", template));
	const path = await createAsset(browser, "new-script", ".ts", (path) => files.write(path, text));
	// Uses the path that createAsset resolves to, not the suggested name. The browser only selects
	// it if it lies directly in the folder that is browsed by then.
	browser.setSelectedFile(path);
}
