import { type BaseTexture, type PlainRecord, type Scene, Texture } from "korvale";
import { useEffect, useState } from "react";
import { configureImportedTexture } from "../../../../tools/node/imported.ts";
import { getProjectAssetsRootUrl } from "../../../../tools/project-configuration.ts";
import { UniqueNumber } from "../../../../tools/tools.ts";
import { EditorInspectorTextureField } from "../../../fields/texture/texture.tsx";
import { recordEdit } from "../../../fields/value.ts";
import type { SavedValue } from "./saved-value.ts";

interface ScriptTextureFieldProps {
	saved: SavedValue;
	scene: Scene;
	label: string;
	acceptCubeTexture: boolean;
}

/** The texture that a slot shows. Only its record is saved, since it isn't used in the scene. */
class ShownTexture {
	texture: BaseTexture | null;
	private _owned: BaseTexture | null;
	/** What undo brings back. */
	private _committed: unknown;

	constructor(
		private readonly _saved: SavedValue,
		scene: Scene,
	) {
		this._committed = _saved.value;
		this.texture = this._owned = makeTexture(_saved.value, scene);
	}

	/** After each change of the texture, or of its settings. */
	store(): void {
		if (this._owned !== this.texture) {
			this._owned?.dispose();
			this._owned = this.texture;
		}
		this._saved.value = this.texture?.serialize() ?? null;
	}

	/** Records one undo step for all changes since the last one. */
	commit(): void {
		const { _saved: saved, _committed: before } = this;
		if (JSON.stringify(saved.value) !== JSON.stringify(before)) {
			this._committed = saved.value;
			recordEdit({ object: saved, property: "value" }, before, saved.value);
		}
	}

	end(): void {
		this._owned?.dispose();
	}
}

function makeTexture(record: unknown, scene: Scene): BaseTexture | null {
	if (!record) {
		return null;
	}
	const texture = Texture.Parse(record as PlainRecord, scene, getProjectAssetsRootUrl() ?? ""); // written by `store`
	if (texture) {
		configureImportedTexture(texture);
		texture.uniqueId = (record as PlainRecord).uniqueId ?? UniqueNumber.Get();
	}
	return texture;
}

/** A slot for a texture that is passed to a script. */
export function ScriptTextureField({ saved, scene, ...options }: ScriptTextureFieldProps) {
	const [shown] = useState(() => new ShownTexture(saved, scene));
	useEffect(() => () => shown.end(), [shown]);
	return (
		<EditorInspectorTextureField
			{...options}
			object={shown}
			property="texture"
			scene={scene}
			noUndoRedo
			onChange={() => shown.store()}
			settle={() => shown.commit()}
		/>
	);
}
