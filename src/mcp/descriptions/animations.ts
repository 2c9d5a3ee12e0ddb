/*
 * Describes the tools that list, play, stop, make and remove animation groups. Units, defaults and
 * what happens to a group of the same name stand in the texts, because an agent has nothing else
 * to go by when it fills in the arguments.
 */
import { choice, flag, nodeArguments, number, type ToolTable, text } from "./tool-table.ts";

/**
 * Shared by the tools for a group that exists already. `create_animation` has a text of its own,
 * as its group is yet to be made.
 */
const name = text("Name of the animation group.");

/**
 * Where `name` isn't required, leaving it out has a meaning: `stop_animation_group` then stops
 * all. Keys at the frames 0 and 60 last one second at the default of 60 frames per second.
 */
export const animationsTools = {
	list_animation_groups: { description: "Lists the animation groups of the scene, with their first and last frame.", arguments: {} },
	play_animation_group: {
		description: "Plays a group in the editor, to look at it. Objects return to their places when it stops.",
		arguments: {
			name,
			loop: flag("Default: true."),
			speed: number("Factor. Default: the group's."),
			from: number("First frame. Default: the group's."),
			to: number("Last frame. Default: the group's."),
		},
		required: ["name"],
	},
	stop_animation_group: { description: "Stops one group, or all when none is named.", arguments: { name } },
	create_animation: {
		description:
			'Makes an animation of one property of one node, in a group of its own. A group of the same name is replaced. In the game it rests until a script starts it: scene.animationGroups.find(({ name }) => name === "Open")?.start(). That plays it once; start(true) repeats it, and only then does `loopMode` count.',
		arguments: {
			...nodeArguments,
			name: text("Name of the new group."),
			targetProperty: text("Dotted path such as rotation.y or position."),
			keys: {
				type: "array",
				items: { type: "object" },
				description: 'At least one { "frame": number, "value": number or list }. Angles in radians, places in centimetres.',
			},
			framesPerSecond: number("Default: 60."),
			loopMode: choice(["cycle", "constant", "relative"], "What comes after the last key. Default: cycle."),
		},
		required: ["name", "targetProperty", "keys"],
	},
	delete_animation_group: { description: "Removes a group. The objects stay.", arguments: { name }, required: ["name"] },
} satisfies ToolTable;
