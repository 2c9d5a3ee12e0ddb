/*
 * Adds four kinds of light to the preview's scene, each with a starting place or direction that
 * suits it. The add functions construct the light, then one shared step gives it new ids and puts
 * it under its parent.
 */
import { DirectionalLight, HemisphericLight, type Light, type Node, PointLight, SpotLight, Vector3 } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { isClusteredLightContainer } from "../../tools/guards/nodes.ts";
import { giveNewIds } from "../../tools/new-ids.ts";

/**
 * A function, not a constant: each light gets a vector of its own, so changing one can't turn
 * another.
 */
const downwards = () => new Vector3(-1, -2, -1);
/** This kind of light names the side that it comes from. */
const fromAbove = () => new Vector3(0, 1, 0);

export function addPointLight(editor: EditorWindow, parent?: Node): PointLight {
	const light = new PointLight("New Point Light", new Vector3(100, 100, 100), editor.layout.preview.scene!);
	return configureAddedLight(light, parent);
}

export function addDirectionalLight(editor: EditorWindow, parent?: Node): DirectionalLight {
	const light = new DirectionalLight("New Directional Light", downwards(), editor.layout.preview.scene!);
	light.position = new Vector3(100, 200, 100);
	return configureAddedLight(light, parent);
}

export function addSpotLight(editor: EditorWindow, parent?: Node): SpotLight {
	const scene = editor.layout.preview.scene!;
	const light = new SpotLight("New Spot Light", new Vector3(100, 100, 100), downwards(), Math.PI / 2, Math.PI, scene);
	return configureAddedLight(light, parent);
}

export function addHemisphericLight(editor: EditorWindow, parent?: Node): HemisphericLight {
	return configureAddedLight(new HemisphericLight("New Hemispheric Light", fromAbove(), editor.layout.preview.scene!), parent);
}

/**
 * Point and spot lights join a clustered container through its `addLight`, and `parent` isn't set
 * here. Other lights take even such a container as a plain parent; without one, they go to the
 * root.
 */
function configureAddedLight<T extends Light>(light: T, parent?: Node): T {
	giveNewIds(light);
	const takesPart = light instanceof PointLight || light instanceof SpotLight;
	if (takesPart && isClusteredLightContainer(parent)) {
		parent.addLight(light);
	} else {
		light.parent = parent ?? null;
	}
	return light;
}
