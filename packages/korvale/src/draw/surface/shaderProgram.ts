import type { Texture } from "three/webgpu";
import type { ShaderMaterial } from "../../materials/index.ts";
import type { BaseTexture } from "../../textures/index.ts";
import { noteChange } from "../changes.ts";
import { PictureNumbers } from "../frame/pictureNumbers.ts";
import { tsl, type Value } from "../shaderWords.ts";
import { pictureNode } from "../textures/pictureNode.ts";
import type { TextureCopies } from "../textures/textureCopies.ts";
import { makePlaceholder } from "./slotTextures.ts";

/** What the `paint` function of a shader material gets: the words of the shader language, and the material's live values. */
export interface ShaderInputs {
	words: typeof tsl;
	/** Texture coordinates of the mesh. */
	uv: Value;
	/** A number, vector or colour that the material has under this name; `type` as "float", "vec2", "vec3" or "vec4". */
	uniform(name: string, type: string): Value;
	/** A texture, or one of a list. */
	texture(name: string, index?: number): Value;
}

/** Gives the colour and alpha of a pixel. */
export type Paint = (inputs: ShaderInputs) => Value;

type Vector = { x: number; y: number; z?: number; w?: number };

let nextId = 1;

/** The shader that a material brings along, in place of the common one. */
export class ShaderProgram {
	readonly id = nextId++;
	private readonly material: ShaderMaterial;
	private readonly textures: TextureCopies;
	private readonly updates: (() => void)[] = [];
	/** The values with which it was drawn last. */
	private readonly seen = new PictureNumbers();

	constructor(material: ShaderMaterial, textures: TextureCopies) {
		this.material = material;
		this.textures = textures;
	}

	/** Finds out whether the material has other values than before. */
	compare(): void {
		const { seen } = this;
		seen.begin();
		for (const value of this.material.uniforms.values()) {
			for (const part of Array.isArray(value) ? value : [value]) {
				const picture = part && typeof part === "object" && "internalTexture" in part ? this.textures.get(part as BaseTexture, true) : null; // told by its field
				seen.addAll(picture ? [picture.id, picture.version] : toNumbers(part));
			}
		}
		if (seen.end()) {
			noteChange();
		}
	}

	/** Reads the material's values anew, before each drawn object. */
	show(): void {
		for (const update of this.updates) {
			update();
		}
	}

	paint(): Value {
		const { paint } = this.material.shader as { paint?: Paint }; // records hold anything
		if (typeof paint !== "function") {
			throw new Error(`The shader material "${this.material.name}" has no "paint" function.`);
		}
		this.updates.length = 0;
		return tsl.vec4(
			paint({
				words: tsl,
				uv: tsl.attribute("uv", "vec2"),
				uniform: (name, type) => this.uniform(name, type),
				texture: (name, index = 0) => this.texture(name, index),
			}),
		);
	}

	private uniform(name: string, type: string): Value {
		const size = type === "float" ? 1 : Number(type.at(-1));
		const node = tsl.buffer(new Float32Array(4), "vec4", 1);
		this.updates.push(() => {
			(node.value as Float32Array).set(toNumbers(this.material.uniforms.get(name)));
		});
		const value = node.element(0);
		return size === 1 ? value.x : size === 2 ? value.xy : size === 3 ? value.xyz : value;
	}

	private texture(name: string, index: number): Value {
		const placeholder = makePlaceholder();
		const node = pictureNode(placeholder);
		this.updates.push(() => {
			const value = this.material.uniforms.get(name) as BaseTexture | BaseTexture[] | undefined; // asked for as a texture
			const source = Array.isArray(value) ? value[index] : value;
			const picture: Texture | null = source ? this.textures.get(source, true) : null;
			node.value = picture ?? placeholder;
		});
		return node;
	}
}

function toNumbers(value: unknown): number[] {
	if (typeof value === "number") {
		return [value];
	}
	if (Array.isArray(value)) {
		return value.slice(0, 4);
	}
	if (value && typeof value === "object" && "r" in value) {
		const { r, g, b, a = 1 } = value as { r: number; g: number; b: number; a?: number };
		return [r, g, b, a];
	}
	const { x = 0, y = 0, z = 0, w = 0 } = (value ?? {}) as Partial<Vector>;
	return [x, y, z, w];
}
