/*
 * Tells agents, as plain data, how to add lights, give them shadows, gather them in a cluster, add
 * cameras and switch a camera's effects. Each key of the table is the name under which a tool is
 * called; its entry pairs the text that an agent reads with the arguments it may send. The
 * argument builders and the shared pairs for nodes and parents come from tool-table.ts. Nothing
 * here does any work: endpoints.test.ts holds the entries against the handlers of the same names,
 * and fails when the arguments of the two drift apart.
 */
import { choice, color, flag, nodeArguments, number, parentArguments, record, type ToolTable, text, vector } from "./tool-table.ts";

/**
 * `as const` keeps the literal names, so a union type can be derived from the list, and `choice`
 * takes it because it asks for a readonly array. The enum made from it informs the agent but is no
 * check by itself: a call with type 5 is answered by "Unknown light type: 5".
 */
export const lightTypes = ["directional", "point", "spot", "hemispheric"] as const;
/**
 * These words go into the enum letter for letter, so an agent has to send "arcrotate" in small
 * letters.
 */
export const cameraTypes = ["free", "arcrotate", "universal"] as const;
/**
 * A call names exactly one of these, since `type` is a single required choice. To switch on ssao
 * and taa takes two calls.
 */
export const postProcessTypes = ["default", "ssao", "ssr", "motionBlur", "vls", "taa"] as const;

/**
 * `satisfies` checks each entry but keeps the exact keys in the type. It doesn't compare
 * `required` with `arguments`, so an argument that is renamed must be renamed in both. The pair in
 * `nodeArguments` is never required: id or name will do, and a schema that demands both would
 * refuse either alone.
 */
export const lightsAndCamerasTools = {
	create_light: {
		description: "Adds a light. To let it cast shadows, call set_light_shadows.",
		arguments: {
			type: choice(lightTypes, "directional: the sun. hemispheric: soft light from the sky. point and spot: lamps."),
			...parentArguments,
			name: text('Default: "New Point Light" and the like.'),
			position: vector("Place within its parent, in centimetres. Default: 100, 100, 100. A hemispheric light has none."),
			direction: vector("Where it shines; for a hemispheric light, where it comes from. A point light has none."),
			color: color("Default: white."),
			intensity: number("Default: 1."),
			range: number("How far a point or spot light reaches, in centimetres. Default: without end."),
			angle: number("Of a spot light's cone, in radians. Default: π/2."),
		},
		required: ["type"],
	},
	set_light_shadows: {
		description: "Lets all meshes of the scene cast shadows in a directional, point or spot light, or ends that.",
		arguments: {
			...nodeArguments,
			enabled: flag("Default: false, which only removes the shadows."),
			mapSize: number("Width of the shadow map in pixels. Default: 1024. Larger ones are sharper and slower."),
			generatorType: choice(["classic", "cascaded"], "cascaded: for a directional light over a wide landscape. Default: classic."),
			lambda: number("Cascaded only: 0 for cascades of equal length, 1 for ones that grow. Default: 1."),
			numCascades: number("Cascaded only: from 1 to 4. Default: 4."),
			useBlurExponentialShadowMap: flag("Blurred edges in place of the usual filter. Default: false."),
			darkness: number("0: black shadows. 1: none. Default: 0."),
		},
	},
	remove_light_shadows: { description: "Ends the shadows of a light.", arguments: nodeArguments },
	create_clustered_light_container: {
		description: "Shows the container of lights that are drawn together, for scenes with many lamps. Each scene has just one.",
		arguments: {},
	},
	add_light_to_clustered_container: {
		description:
			"Moves a point or spot light without shadows into the clustered light container. Other tools don't find it there: to change it, take it out, and put it back afterwards.",
		arguments: nodeArguments,
	},
	remove_light_from_clustered_container: {
		description: "Takes a light out of the clustered light container. It is an ordinary light of the scene again.",
		arguments: nodeArguments,
	},
	create_camera: {
		description: "Adds a camera, which sees what the user sees now. The viewport looks through it after set_active_camera.",
		arguments: {
			type: choice(cameraTypes, "free and universal: it flies. arcrotate: it circles around its target."),
			name: text('Default: "New Free Camera" and the like.'),
			position: vector("Place in the world, in centimetres."),
			target: vector("What it looks at, in centimetres."),
		},
		required: ["type"],
	},
	set_active_camera: { description: "Lets the viewport look through a camera, which games also begin with.", arguments: nodeArguments },
	get_camera_post_processes: {
		description: "Reads the effects of a camera: all values, or null for what is off.",
		arguments: nodeArguments,
	},
	set_camera_post_process: {
		description:
			"Switches an effect of a camera on or off, or changes it. The viewport looks through that camera then, and the game begins with it, until set_active_camera names another one.",
		arguments: {
			...nodeArguments,
			type: choice(
				postProcessTypes,
				"default: bloom, depth of field, colours, sharpness. ssao: shade in corners. ssr: reflections. vls: rays of light. taa: smooth edges.",
			),
			enabled: flag("Default: true."),
			properties: record(
				'Values to change, such as { "bloomEnabled": true, "bloomWeight": 0.3 }. What is left out keeps its value. The names are those that get_camera_post_processes gives once the effect is on; others are answered as `unknownProperties`.',
			),
		},
		required: ["type"],
	},
} satisfies ToolTable;
