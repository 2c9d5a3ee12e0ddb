/*
 * Lets code draw a surface with its own `paint` function and a map of named values. The setters
 * fill that map; `customShader` derives from it which names are numbers, matrices, vectors or
 * textures, and `getUniform` later looks up the current value by name. Descriptions are cached by
 * function and by names with types, so materials that agree in both get the same object. Saving
 * covers the shader and the options, but not the values.
 */
import type { CustomShader, ShaderTextureType, ShaderUniformType } from "../draw/surface/customShader.ts";
import type { Color3, Color4 } from "../maths/color.ts";
import { Matrix } from "../maths/matrix.ts";
import type { Vector2 } from "../maths/vector2.ts";
import type { Vector3 } from "../maths/vector3.ts";
import type { Vector4 } from "../maths/vector4.ts";
import { CopyRecord, type PlainRecord } from "../misc/plainRecord.ts";
import { RegisterClass } from "../misc/registries.ts";
import type { Scene } from "../scene/scene.ts";
import type { BaseTexture } from "../textures/index.ts";
import { CustomMaterial } from "./customMaterial.ts";

export type ShaderValue = number | number[] | Vector2 | Vector3 | Vector4 | Color3 | Color4 | Matrix | BaseTexture | BaseTexture[];

/**
 * Recognises a texture by a property, as `BaseTexture` is imported only as a type and can't be
 * used with `instanceof`.
 */
const isTexture = (value: unknown): value is BaseTexture => typeof value === "object" && value !== null && "internalTexture" in value;

/** For each `paint` function and each list of values that it can read. */
const customShaders = new WeakMap<object, Map<string, CustomShader>>();

/** A material with a custom shader. Its values are in `uniforms`, with the names that the shader uses. */
export class ShaderMaterial extends CustomMaterial {
	/** `paint`: a function that computes the colour of a pixel; see `ShaderContext` in draw/surface/shaderContext.ts. */
	shader: PlainRecord;
	/** `attributes`, `uniforms`, `defines`, `needAlphaBlending`, ... */
	options: PlainRecord;
	uniforms = new Map<string, ShaderValue>();

	constructor(name: string, scene: Scene, shader: PlainRecord, options: PlainRecord = {}) {
		super(name, scene);
		this.shader = shader;
		this.options = options;
	}

	override getClassName(): string {
		return "ShaderMaterial";
	}

	override get customShader(): CustomShader {
		const { paint: color } = this.shader as { paint?: CustomShader["color"] }; // records hold anything
		// JSON can't hold a function, so a material read from a JSON file throws here until code
		// sets `shader.paint`.
		if (typeof color !== "function") {
			throw new Error(`The shader material "${this.name}" has no "paint" function.`);
		}
		const values: Record<string, ShaderUniformType> = {};
		const textures: Record<string, ShaderTextureType> = {};
		for (const [name, value] of this.uniforms) {
			if (isTexture(value)) {
				textures[name] = "color";
			} else if (Array.isArray(value) && isTexture(value[0])) {
				// A list is spread over numbered names: two textures under "maps" become "maps[0]"
				// and "maps[1]". `getUniform` takes these names apart again, so both must use the
				// same form.
				for (const index of value.keys()) {
					textures[`${name}[${index}]`] = "color";
				}
			} else {
				// Vectors of any size, colours and arrays of numbers are all declared as
				// "vector4".
				values[name] = typeof value === "number" ? "number" : value instanceof Matrix ? "matrix" : "vector4";
			}
		}
		// Holds types, not values: a `speed` of 2 gives [{"speed":"number"},{}], and so does a
		// `speed` of 3. Setting a name to another type, or adding names in another order, gives a
		// different key.
		const key = JSON.stringify([values, textures]);
		// Goes by the identity of the function: two functions with equal text don't share an
		// entry. The weak map lets entries go together with their function.
		const known = customShaders.get(color) ?? new Map<string, CustomShader>();
		customShaders.set(color, known);
		const customShader = known.get(key) ?? { values, textures, color };
		known.set(key, customShader);
		return customShader;
	}

	override getUniform(name: string): unknown {
		// "maps[1]" gives the list "maps" and the index "1"; for a name without brackets both are
		// undefined.
		const [, list, index] = /^(.*)\[(\d+)\]$/.exec(name) ?? [];
		return this.uniforms.get(name) ?? (list === undefined ? undefined : (this.uniforms.get(list) as BaseTexture[])[Number(index)]); // a list of textures
	}

	private _set(name: string, value: ShaderValue): this {
		// Stores the object itself, not a copy, so later changes to a vector in place are visible
		// through `getUniform`.
		this.uniforms.set(name, value);
		return this;
	}

	setFloat(name: string, value: number): this {
		return this._set(name, value);
	}

	setFloats(name: string, value: number[]): this {
		return this._set(name, value);
	}

	setVector2(name: string, value: Vector2): this {
		return this._set(name, value);
	}

	setVector3(name: string, value: Vector3): this {
		return this._set(name, value);
	}

	setVector4(name: string, value: Vector4): this {
		return this._set(name, value);
	}

	setColor3(name: string, value: Color3): this {
		return this._set(name, value);
	}

	setColor4(name: string, value: Color4): this {
		return this._set(name, value);
	}

	setMatrix(name: string, value: Matrix): this {
		return this._set(name, value);
	}

	setTexture(name: string, value: BaseTexture): this {
		return this._set(name, value);
	}

	setTextureArray(name: string, value: BaseTexture[]): this {
		return this._set(name, value);
	}

	override getActiveTextures(): BaseTexture[] {
		// Flattening by one level brings out the textures in lists; the set then drops repeated
		// ones.
		const values = [...this.uniforms.values()].flat();
		return [...new Set(values.filter(isTexture))];
	}

	override needAlphaBlending(): boolean {
		// An explicit false in the options also wins; only null or undefined falls back to the
		// base class.
		return this.options.needAlphaBlending ?? super.needAlphaBlending();
	}

	override clone(name: string): ShaderMaterial {
		// Passes the same shader object on, so the clone has the same `paint` function and finds
		// the same cache entry. The options are copied.
		const clone = new ShaderMaterial(name, this.getScene(), this.shader, CopyRecord(this.options));
		// The ids belong to the source, and the clone already has its new name, so none of them
		// may reach `_readRecord`.
		const { id: _id, uniqueId: _uniqueId, name: _name, ...record } = this.serialize();
		clone._readRecord(record, "");
		// A map of its own, so setting a value on one material leaves the other alone; the
		// textures and vectors in it are shared.
		clone.uniforms = new Map(this.uniforms);
		return clone;
	}

	/** The values are set by code, and not saved. */
	override serialize(): PlainRecord {
		return { ...super.serialize(), shader: CopyRecord(this.shader), options: CopyRecord(this.options) };
	}

	static override _FromRecord(record: PlainRecord, scene: Scene, rootUrl: string): ShaderMaterial {
		// A record without a shader still gives a material; the missing `paint` shows only when
		// `customShader` is read.
		const material = new ShaderMaterial(record.name ?? "", scene, CopyRecord(record.shader ?? {}), CopyRecord(record.options ?? {}));
		material._readRecord(record, rootUrl);
		return material;
	}
}

RegisterClass("KORVALE.ShaderMaterial", ShaderMaterial);
