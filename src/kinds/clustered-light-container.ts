/*
 * Describes clustered light containers as plain data; with no `clone` or `copy` here, `cloneNode`
 * returns null for them.
 */
import type { ClusteredLightContainer } from "korvale";
import { Lightbulb } from "lucide-react";
import type { ObjectKind } from "./kind.ts";

export const clusteredLightContainer: ObjectKind<ClusteredLightContainer> = {
	classNames: ["ClusteredLightContainer"],
	icon: Lightbulb,
	look: "text-amber-500",
	isOnly: true,
	isEquipment: true,
};
