import { Light, type PlainRecord } from "korvale";
import { Lightbulb } from "lucide-react";
import { getAllLights } from "../tools/light/cluster.ts";
import { fileForEach } from "./files/file-for-each.ts";
import { rememberMissingElements } from "./files/missing-references.ts";
import type { ObjectKind } from "./kind.ts";

const meshLists = ["includedOnlyMeshesIds", "excludedMeshesIds"] as const;

export const light: ObjectKind<Light> = {
	classNames: ["Light", "PointLight", "SpotLight", "DirectionalLight", "HemisphericLight"],
	family: "light",
	file: fileForEach({
		folder: "lights",
		words: "light",
		find: getAllLights,
		read(record, { scene }) {
			const light = Light.Parse(record, scene);
			for (const key of light ? meshLists : []) {
				const isFound = (id: string) => scene.getMeshById(id) !== null;
				rememberMissingElements<string>(light!, record[key], isFound, (saved: PlainRecord) => (saved[key] ??= []));
			}
			return light;
		},
	}),
	icon: Lightbulb,
	look: "fill-current text-amber-500",
};
