import { Light, type PlainRecord } from "korvale";
import { Lightbulb } from "lucide-react";
import { isClusteredLightContainer } from "../tools/guards/nodes.ts";
import { getAllLights } from "../tools/light/cluster.ts";
import { fileForEach } from "./files/file-for-each.ts";
import { rememberMissingElements } from "./files/missing-references.ts";
import type { ObjectKind } from "./kind.ts";
import { LightPicture } from "./pictures.tsx";

const meshLists = ["includedOnlyMeshesIds", "excludedMeshesIds"] as const;

export const light: ObjectKind<Light> = {
	classNames: ["Light", "PointLight", "SpotLight", "DirectionalLight", "HemisphericLight"],
	family: "light",
	list: getAllLights,
	file: fileForEach({
		folder: "lights",
		words: "light",
		read(record, { scene }) {
			const light = Light.Parse(record, scene);
			for (const key of light ? meshLists : []) {
				const isFound = (id: string) => scene.getMeshById(id) !== null;
				rememberMissingElements<string>(light!, record[key], isFound, (saved: PlainRecord) => (saved[key] ??= []));
			}
			return light;
		},
	}),
	clone(light, name, { doNotCloneChildren }) {
		const clone = light.clone(name, light.parent, doNotCloneChildren);
		const container = light.getScene().lights.find(isClusteredLightContainer);
		if (clone && container?.lights.includes(light)) {
			container.addLight(clone);
		}
		return clone;
	},
	icon: Lightbulb,
	look: "fill-current text-amber-500",
	picture: LightPicture,
};
