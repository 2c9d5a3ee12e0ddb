/*
 * Finds particle effects and sounds in the project and puts them into the scene. Both creating
 * handlers check their arguments and resolve the path first, then make sure that the scene is
 * still open, and only then create a node. From there on a failure has to remove what the call
 * itself has created, and the editor is shown the result only once loading has succeeded.
 */
import { paths } from "desktop-shell/page";
import { Mesh, type Node, type PlainRecord, type Scene } from "korvale";
import { isAsset } from "../../assets/index.ts";
import { loadImportedParticleSystemFile } from "../../editor/edits/apply-particle-set.ts";
import { addParticleSystem } from "../../kinds/particle-system.ts";
import { SoundNode } from "../../kinds/sound/sound-node.ts";
import { isAbstractMesh } from "../../tools/guards/nodes.ts";
import { isSoundNode } from "../../tools/guards/sound.ts";
import { giveNewIds } from "../../tools/new-ids.ts";
import type { particlesAndSoundsTools } from "../descriptions/particles-and-sounds.ts";
import type { HandlersOf, MCPToolHandler } from "../handler.ts";
import { checkIsThere, refuseLocked, resolveEditableNode, resolveOptionalParent, resolveOwnNode, toNodeSummary } from "../objects.ts";
import { findInProject, getProjectFolder, resolveProjectPath } from "../project.ts";
import { toVector3 } from "../properties.ts";
import { changeWithoutPreview, checkIsOpen, showChanged } from "../show.ts";

/**
 * `getName` makes the name to read, while `path` stays as it was found.
 */
const list = async (extensions: string[], getName: (path: string) => string) => {
	const found = await findInProject(getProjectFolder(), extensions);
	return { assets: found.map((path) => ({ name: getName(path), path })) };
};

/** Argument → property of the node. */
const settings = {
	volume: "volume",
	spatial: "isSpatial",
	maxDistance: "maxDistance",
	distanceModel: "distanceModel",
	panningModel: "panningModel",
	autoUpdateSpatial: "autoUpdateSpatial",
};

/**
 * Copies only the arguments listed in `settings`, so others in `values`, such as those for the
 * parent, are ignored. Missing and null ones are skipped, but false and 0 are written: a volume of
 * 0 mutes the sound.
 */
function applySoundProperties(node: SoundNode, values: PlainRecord): void {
	for (const [name, property] of Object.entries(settings)) {
		if ((values[name] ?? null) !== null) {
			(node as PlainRecord)[property] = values[name];
		}
	}
}

function createEmitter(scene: Scene, name?: string): Mesh {
	return giveNewIds(new Mesh(name ? `${name} Emitter` : "Particle System Emitter", scene));
}

const instantiate: MCPToolHandler = async (scene, { path, emitterNodeId, emitterNodeName, name, position }, { editor }) => {
	// Null means that no emitter was asked for, and one is created below. It also decides who
	// cleans up after a failure.
	const named = emitterNodeId || emitterNodeName ? refuseLocked(resolveOwnNode(scene, emitterNodeId, emitterNodeName)) : null;
	if (named && !isAbstractMesh(named)) {
		throw new Error(`Emitter node "${named.name}" is not a mesh.`);
	}
	const target = position === undefined ? null : toVector3(position);
	const file = path ? await resolveProjectPath(path) : null;
	if (file && !isAsset(file, "nodeParticleSystemSet")) {
		throw new Error(`"${path}" is not a particle effect: those are .npss files.`);
	}
	// The scene may have been closed while the path was resolved. Nothing has been created yet, so
	// there is nothing to undo.
	checkIsOpen(editor, scene);
	const emitter = named ?? createEmitter(scene, name);
	let set: Node | null = null;
	try {
		if (file) {
			set = await loadImportedParticleSystemFile(scene, emitter, file);
			set.name = name || set.name;
			// Loading takes time, in which the emitter may have been deleted.
			checkIsThere(emitter);
		}
	} catch (error) {
		// An emitter that the caller named was there before the call and stays; only one made here
		// is removed.
		if (!named) {
			emitter.dispose();
		}
		throw error;
	}
	// Moves a named emitter, too, and only after loading, so that a failed call leaves it where it
	// was.
	if (target) {
		emitter.position.copyFrom(target);
	}
	// Without a file, the emitter gets a new default system, and the answer then describes the
	// emitter instead of a set.
	showChanged(editor, set ?? addParticleSystem(editor, emitter));
	return toNodeSummary(set ?? emitter);
};

const createSound: MCPToolHandler = async (scene, { path, name, position, ...data }, { editor }) => {
	if (!path) {
		throw new Error("`path` to a sound asset (.mp3/.ogg/.wav) is required to create a sound.");
	}
	const parent = resolveOptionalParent(scene, data);
	const target = position === undefined ? null : toVector3(position);
	const file = await resolveProjectPath(path);
	checkIsOpen(editor, scene);
	const node = new SoundNode(name || "New Sound Node", scene);
	// Covers everything after the node was created, so that neither a bad value nor a file that
	// fails to load leaves a silent node in the scene.
	try {
		node.parent = parent;
		if (target) {
			node.position.copyFrom(target);
		}
		applySoundProperties(node, data);
		await node.setSoundAbsolutePath(file);
		// The node may have been deleted while its sound was loading.
		checkIsThere(node);
	} catch (error) {
		node.dispose();
		throw error;
	}
	showChanged(editor, node);
	return toNodeSummary(node);
};

export const particlesAndSoundsHandlers: HandlersOf<typeof particlesAndSoundsTools> = {
	// Drops the extension, as there is just one: "fire.npss" is listed as "fire".
	list_particle_assets: () => list([".npss"], (path) => paths.basename(path, ".npss")),
	instantiate_particle_system: instantiate,
	// Keeps the extension, which tells "hit.mp3" from "hit.ogg".
	list_sound_assets: () => list([".mp3", ".ogg", ".wav"], (path) => paths.basename(path)),
	create_sound: createSound,
	set_sound_properties(scene, { nodeId, nodeName, ...data }) {
		const node = resolveEditableNode(scene, nodeId, nodeName);
		if (!isSoundNode(node)) {
			throw new Error(`Node "${node.name}" is not a SoundNode.`);
		}
		changeWithoutPreview(() => applySoundProperties(node, data));
		return toNodeSummary(node);
	},
};
