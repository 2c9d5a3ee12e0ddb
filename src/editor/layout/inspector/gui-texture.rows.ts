import type { AdvancedDynamicTexture } from "korvale-gui";
import { isAdvancedDynamicTexture } from "../../../tools/guards/texture.ts";
import { onTextureModifiedObservable } from "../../../tools/observables.ts";
import type { ObjectInspector } from "./object-inspector.ts";

/** Only GUIs that lie over the whole view; those on meshes belong to scripts. */
export const inspector: ObjectInspector<AdvancedDynamicTexture> = {
	accepts: (object): object is AdvancedDynamicTexture =>
		isAdvancedDynamicTexture(object) && "_isFullscreen" in object && object._isFullscreen === true,
	rows: [
		{
			kind: "section",
			title: "Common",
			rows: [{ kind: "text", label: "Name", property: "name", follow: (gui) => onTextureModifiedObservable.notify(gui) }],
		},
	],
};
