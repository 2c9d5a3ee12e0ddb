import type { PlainRecord } from "korvale";
import { Image } from "lucide-react";
import type { ObjectKind } from "./kind.ts";

export const sprite: ObjectKind<PlainRecord> = {
	classNames: ["Sprite"],
	icon: Image,
	isNumbered: true,
	getHolder: ({ manager }) => manager.sprites,
};
