import { MaterialPart } from "../../materials/materialPart.ts";
import { Color3 } from "../../maths/color.ts";

type Owner = Record<string, unknown>;

/** No part of how a material looks. */
const unseen = new Set(["metadata", "reservedDataStore", "animations"]);

/** All plain values of a material as they were when it was read: to see that they still are costs far less than reading. */
export class SeenValues {
	/** The material and its parts. */
	private readonly owners: Owner[] = [];
	private readonly values: unknown[] = [];
	/** Of all of them. Most numbers are theirs, and read by name, one costs nothing: read in a loop, each is a new object. */
	private readonly colors: Color3[] = [];
	private readonly channels: number[] = [];

	see(material: object): void {
		const { owners, values, colors, channels } = this;
		owners.length = values.length = colors.length = channels.length = 0;
		owners.push(material as Owner);
		for (let index = 0; index < owners.length; index++) {
			const owner = owners[index]!;
			for (const name in owner) {
				const value = owner[name];
				values.push(value);
				if (value instanceof Color3) {
					colors.push(value);
					channels.push(value.r, value.g, value.b);
				} else if (value instanceof MaterialPart) {
					owners.push(value as unknown as Owner);
				} else if (typeof value === "object" && value !== null && !unseen.has(name)) {
					// It changes in itself, as textures do: with it nothing is ever the same.
					owners.length = 0;
					return;
				}
			}
		}
	}

	areSame(): boolean {
		const { owners, values, colors, channels } = this;
		for (let index = 0, at = 0; index < colors.length; index++) {
			const { r, g, b } = colors[index]!;
			if (r !== channels[at++] || g !== channels[at++] || b !== channels[at++]) {
				return false;
			}
		}
		let at = 0;
		for (let index = 0; index < owners.length; index++) {
			const owner = owners[index]!;
			for (const name in owner) {
				if (owner[name] !== values[at++]) {
					return false;
				}
			}
		}
		return at > 0 && at === values.length;
	}
}
