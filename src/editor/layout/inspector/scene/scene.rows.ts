/*
 * Lists what the inspector shows when a scene is selected, from top to bottom. The entries are
 * data: `accepts` tells whether an object is a scene, `on` redirects the rows inside it to another
 * object, and `when` decides whether a row shows. Larger parts, such as the effects, come from
 * their own modules and are spread into the list, so their place here sets their place on the
 * screen.
 */
import { Scene } from "korvale";
import { isScene } from "../../../../tools/guards/scene.ts";
import { on } from "../../../fields/row-kinds.ts";
import type { ObjectInspector } from "../object-inspector.ts";
import { scriptsRow } from "../script/script.tsx";
import { EditorSceneAnimationGroupsInspector } from "./animation-groups/animation-groups.tsx";
import { effectSectionsOfScene } from "./effects/index.ts";
import { volumetricLightingSections } from "./effects/volumetric-lighting.ts";
import { Fog, isExponential } from "./fog.ts";
import { GravityField } from "./gravity.tsx";

const fogModes = [
	{ text: "None", value: Scene.FOGMODE_NONE },
	{ text: "Linear", value: Scene.FOGMODE_LINEAR },
	{ text: "Exp", value: Scene.FOGMODE_EXP },
	{ text: "Exp2", value: Scene.FOGMODE_EXP2 },
];

/**
 * Start and end belong to linear fog alone; the density row has the matching test for the
 * exponential modes.
 */
const isLinear = ({ fogMode }: Scene) => fogMode === Scene.FOGMODE_LINEAR;

export const inspector: ObjectInspector<Scene> = {
	accepts: isScene,
	rows: [
		{
			kind: "section",
			title: "Colors",
			rows: [
				{ kind: "color", label: "Clear", property: "clearColor" },
				{ kind: "color", label: "Ambient", property: "ambientColor" },
			],
		},
		{
			kind: "section",
			title: "Environment",
			rows: [
				{ kind: "texture", label: "Environment Texture", property: "environmentTexture", acceptCubeTexture: true },
				{ kind: "number", label: "IBL Intensity", property: "iblIntensity" },
			],
		},
		scriptsRow,
		{
			kind: "section",
			title: "Fog",
			rows: [
				{ kind: "switch", label: "Enabled", property: "fogEnabled" },
				on(
					(scene) => (scene.fogEnabled ? scene : null),
					[
						on(
							(scene: Scene) => new Fog(scene),
							[
								{
									kind: "list",
									label: "Mode",
									property: "look",
									items: fogModes,
									// The list shows a mode but edits the whole look, so mode and
									// density change as one value. Choosing Exp at a density of
									// 0.1 stores Exp with 0.0005; choosing Linear keeps 0.1.
									convert: (fog) => ({ show: ({ fogMode }: Fog["look"]) => fogMode, store: (mode: number) => fog.withMode(mode) }),
								},
							],
						),
						{ kind: "number", label: "Start", property: "fogStart", when: isLinear },
						{ kind: "number", label: "End", property: "fogEnd", when: isLinear },
						{
							kind: "number",
							label: "Density",
							property: "fogDensity",
							min: 0,
							step: 0.00001,
							when: (scene: Scene) => isExponential(scene),
						},
						{ kind: "color", label: "Color", property: "fogColor" },
					],
				),
			],
		},
		...volumetricLightingSections,
		{
			kind: "section",
			title: "Physics",
			// `GravityField` reads the physics engine without a null check, so it must not be
			// rendered for a scene that has none.
			when: (scene) => scene.getPhysicsEngine() !== null,
			rows: [{ kind: "component", component: GravityField }],
		},
		...effectSectionsOfScene,
		{ kind: "component", component: EditorSceneAnimationGroupsInspector },
	],
};
