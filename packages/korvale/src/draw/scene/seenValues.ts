import { MaterialPart } from "../../materials/materialPart.ts";
import { Color3 } from "../../maths/color.ts";

type Owner = Record<string, unknown>;

/** No part of how a material looks. */
const unseen = new Set(["metadata", "reservedDataStore", "animations"]);

/** All plain values of a material as they were when it was read: to see that they still are costs far less than reading. */
export class SeenValues {
	/** The material, its parts, and the colours of all of them. */
	private readonly owners: Owner[] = [];
	private readonly values: unknown[] = [];

	see(material: object): void {
		const { owners, values } = this;
		owners.length = values.length = 0;
		owners.push(material as Owner);
		for (let index = 0; index < owners.length; index++) {
			const owner = owners[index]!;
			for (const name in owner) {
				const value = owner[name];
				values.push(value);
				if (value instanceof Color3 || value instanceof MaterialPart) {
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
		const { owners, values } = this;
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
