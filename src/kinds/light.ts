import type { Light } from "korvale";
import { Lightbulb } from "lucide-react";
import type { ObjectKind } from "./kind.ts";

export const light: ObjectKind<Light> = {
	words: "light",
	classNames: ["Light", "PointLight", "SpotLight", "DirectionalLight", "HemisphericLight"],
	family: "light",
	icon: Lightbulb,
	look: "fill-current text-amber-500",
};
