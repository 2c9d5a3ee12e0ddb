/*
 * Describes how agents find the particle effects and sounds of the project and place them in the
 * scene. A listing comes first, as the placing tools take the path of a file. What is placed may
 * stay silent or unlit until a script of the game starts it, and the descriptions hand over the
 * very call for that.
 */
import { choice, flag, nodeArguments, number, parentArguments, type ToolTable, text, vector } from "./tool-table.ts";

/**
 * Spread into both `create_sound` and `set_sound_properties`, so a setting added here is offered
 * by both, and the handlers of both must take it.
 */
const soundSettings = {
	volume: number("From 0 to 1. Default: 1."),
	spatial: flag("Heard from its place. Otherwise it is as loud everywhere. Default: true."),
	maxDistance: number("From here on it is silent, in centimetres. Default: 1000."),
	distanceModel: choice(["linear", "inverse", "exponential"], "How it fades. Default: linear."),
	panningModel: choice(["equalpower", "HRTF"], "Default: equalpower."),
	autoUpdateSpatial: flag("It follows its node. Default: true."),
};

/**
 * `path` is required for a sound but not for a particle effect, where leaving it out has a
 * meaning: it asks for a plain system.
 */
export const particlesAndSoundsTools = {
	list_particle_assets: { description: "Lists the particle effects of the project.", arguments: {} },
	instantiate_particle_system: {
		description:
			'Places a particle effect of the project. When no file is named, a plain particle system, which is out until a script of the game starts it: scene.particleSystems.find(({ name }) => name === "New Particle System").start().',
		arguments: {
			path: text("Path of a .npss file in the project."),
			emitterNodeId: text("Id of the mesh that it comes from."),
			emitterNodeName: text("Name of that mesh. Default: a new empty mesh."),
			name: text("Of the effect. Default: the name of the file. A plain system keeps its name, and only a new mesh is called after this."),
			position: vector("Where the mesh goes, in centimetres."),
		},
	},
	list_sound_assets: { description: "Lists the sound files of the project.", arguments: {} },
	create_sound: {
		description:
			'Places a sound of the project in the scene. It is silent until a script of the game starts it: getPlacedSound(node)?.play(), with getPlacedSound from "korvale-editor-tools".',
		arguments: {
			path: text("Path of a .mp3, .ogg or .wav file in the project."),
			name: text("Default: New Sound Node."),
			position: vector("In centimetres."),
			...parentArguments,
			...soundSettings,
		},
		required: ["path"],
	},
	set_sound_properties: { description: "Changes how a sound is heard.", arguments: { ...nodeArguments, ...soundSettings } },
} satisfies ToolTable;
