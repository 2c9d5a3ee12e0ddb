import { Color3, Color4, type PlainRecord, type Scene, Texture, Vector2, Vector3 } from "korvale";
import { getScriptAsset } from "./script-assets.ts";

/** What the inspector has stored for a property of a script. */
export interface ScriptAttachmentValue {
	type: string;
	description?: string;
	value: unknown;
}

type MakeLive = (value: never, scene: Scene, rootUrl: string) => unknown;

/** Nodes, sounds and particle systems are known by their id, animation groups by their name. */
function findEntity(value: string, scene: Scene): unknown {
	return (
		scene.getNodeById(value) ??
		scene.particleSystems.find(({ id }) => id === value) ??
		scene.animationGroups.find(({ name }) => name === value) ??
		null
	);
}

const makers: Record<string, MakeLive> = {
	vector2: (value: number[]) => Vector2.FromArray(value),
	vector3: (value: number[]) => Vector3.FromArray(value),
	color3: (value: number[]) => Color3.FromArray(value),
	color4: (value: number[]) => Color4.FromArray(value),
	entity: findEntity,
	texture: (value: PlainRecord, scene, rootUrl) => Texture.Parse(value, scene, rootUrl),
	asset: (value: string, scene) => getScriptAsset(scene, value),
};

/** Turns a stored value into what a running script works with. Types without a maker are stored as they are. */
export function makeScriptValue({ type, value }: ScriptAttachmentValue, scene: Scene, rootUrl: string): unknown {
	if (value === null || value === undefined) {
		return null;
	}
	return Object.hasOwn(makers, type) ? makers[type]!(value as never, scene, rootUrl) : value; // written for this type
}
