/*
 * Edits both scales of a texture through one number field. The field writes to a wrapper object
 * that remembers the scales from before the edit, and finishing the edit turns them into one undo
 * step for both.
 */
import type { Texture } from "korvale";
import { useState } from "react";
import { EditorInspectorNumberField } from "../number.tsx";
import { recordEdit } from "../value.ts";

type Scales = Pick<Texture, "uScale" | "vScale">;

const readScales = ({ uScale, vScale }: Scales): Scales => ({ uScale, vScale });

/** Both scales as one number. Textures of imported models are upside down, and stay that way. */
class TextureSize {
	/** The scales before the current edit. */
	private _before: Scales | null = null;

	constructor(readonly texture: Texture) {}

	get size(): number {
		return this.texture.uScale;
	}

	set size(value: number) {
		this._before ??= readScales(this.texture);
		const { uScale, vScale } = this._before;
		// Read from the scales before the edit, so that passing through 0 doesn't lose the sign:
		// from 1 and -1, entering 0 and then 2 gives 2 and -2.
		const isMirrored = vScale < 0 !== uScale < 0;
		// Unequal scales come back as well: from 1 and 3, entering 2 gives 2 and 2, and entering 1
		// again gives 1 and 3. No undo step remains.
		if (value === uScale) {
			Object.assign(this.texture, this.finish()); // as after Escape
		} else {
			Object.assign(this.texture, { uScale: value, vScale: isMirrored ? -value : value });
		}
	}

	finish(): Scales | null {
		const { _before: before } = this;
		this._before = null;
		return before;
	}
}

interface SizeFieldProps {
	texture: Texture;
	noUndoRedo?: boolean;
	onChange: () => void;
}

export function SizeField({ texture, noUndoRedo, onChange }: SizeFieldProps) {
	const [state, setState] = useState(() => new TextureSize(texture));
	// Kept between renders because it holds the scales of an unfinished edit; another texture gets
	// a new one.
	const size = state.texture === texture ? state : new TextureSize(texture);
	if (size !== state) {
		setState(size);
	}
	const finish = () => {
		const before = size.finish();
		if (before) {
			const write = (scales: Scales) => void Object.assign(texture, scales);
			recordEdit({ object: texture, property: "uScale", noUndoRedo, settle: onChange }, before, readScales(texture), write);
		}
	};
	return <EditorInspectorNumberField label="Size" object={size} property="size" noUndoRedo onFinishChange={finish} />;
}
