/*
 * Makes, reads and clones lights, and adds to their records what games need. The commands create a
 * light with a default place or direction and pass it to `configureAddedLight`, which decides
 * between a parent and the container of clustered lights. Clones take a similar path in
 * `completeClone`, which also copies the shadow generators.
 */
import { DirectionalLight, HemisphericLight, Light, type Node, type PlainRecord, PointLight, SpotLight, Tools, Vector3 } from "korvale";
import { Lightbulb } from "lucide-react";
import type { EditorWindow } from "../editor/editor-window.ts";
import { isClusteredLightContainer } from "../tools/guards/nodes.ts";
import { canBeClustered, findLightCluster, getAllLights } from "../tools/light/cluster.ts";
import { updatePointLightShadowMapRenderListPredicate } from "../tools/light/shadows.ts";
import { giveNewIds } from "../tools/new-ids.ts";
import { keepSize } from "../tools/node/parent-space.ts";
import { fileForEach } from "./files/file-for-each.ts";
import { rememberMissingElements } from "./files/missing-references.ts";
import type { ObjectKind } from "./kind.ts";
import { readShadowGenerator } from "./shadow-generator.ts";
import { LightViewportIcon } from "./viewport-icons.tsx";

const meshLists = ["includedOnlyMeshesIds", "excludedMeshesIds"] as const;

/**
 * A function, so that each light gets a vector of its own and changing one can't turn another.
 */
const downwards = () => new Vector3(-1, -2, -1);
/** Hemispheric lights point to where the light comes from, unlike all others. */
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
 * A light that can be clustered joins the container's own list and gets no parent here. If it
 * can't be, the container becomes its ordinary parent. Without a parent, the light lies at the
 * root of the scene.
 */
function configureAddedLight<T extends Light>(light: T, parent?: Node): T {
	giveNewIds(light);
	if (isClusteredLightContainer(parent) && canBeClustered(light)) {
		parent.addLight(light);
	} else {
		light.parent = parent ?? null;
		keepSize(light);
	}
	return light;
}

/**
 * `registerKind` fills in what is left out here, such as `clone`, while `list` replaces the one it
 * derives from the family.
 */
export const light: ObjectKind<Light> = {
	classNames: ["Light", "PointLight", "SpotLight", "DirectionalLight", "HemisphericLight"],
	family: "light",
	list: getAllLights,
	add: [
		{ id: "add-point-light", text: "Point Light", isForCluster: true, make: addPointLight },
		{ id: "add-directional-light", text: "Directional Light", make: addDirectionalLight },
		{ id: "add-spot-light", text: "Spot Light", isForCluster: true, make: addSpotLight },
		{ id: "add-hemispheric-light", text: "Hemispheric Light", make: addHemisphericLight },
	],
	file: fileForEach({
		folder: "lights",
		words: "light",
		read(record, { scene, lists }) {
			const light = Light.Parse(record, scene);
			if (light) {
				const isFound = (id: string) => lists.getMeshById(id) !== null;
				for (const key of meshLists) {
					// Ids of meshes that aren't in the scene are remembered with the light. The
					// last argument finds the list for them in a saved record, and creates it when
					// the record has none.
					rememberMissingElements<string>(light, record[key], isFound, (saved: PlainRecord) => (saved[key] ??= []));
				}
			}
			return light;
		},
	}),
	completeForGame(light, record) {
		const refreshRate = light.getShadowGenerator()?.getShadowMap()?.refreshRate;
		// Only a missing generator or shadow map leaves the record alone: a rate of 0 is written,
		// too.
		if (refreshRate !== undefined) {
			// Builds a new object, so metadata that the record may share with the light stays
			// unchanged.
			record.metadata = { ...record.metadata, refreshRate };
		}
	},
	completeClone(light, clone) {
		const container = findLightCluster(light.getScene());
		// A clone of a clustered light joins the same container as its source.
		if (container?.lights.includes(light)) {
			container.addLight(clone);
		}
		for (const generator of light.getShadowGenerators()?.values() ?? []) {
			// The new ids come after the spread and so replace the serialized ones. Otherwise the
			// copy would still name the source as its light.
			readShadowGenerator({ ...generator.serialize(), id: Tools.RandomId(), lightId: clone.id }, clone.getScene());
		}
		updatePointLightShadowMapRenderListPredicate(clone);
	},
	icon: Lightbulb,
	look: "fill-current text-amber-500",
	viewportIcon: LightViewportIcon,
};
