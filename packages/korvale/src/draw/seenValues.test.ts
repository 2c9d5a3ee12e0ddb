/*
 * Checks `SeenValues` against real materials, in both directions: changing any single number or
 * switch must be noticed, and a material holding something that can change internally must never
 * pass as unchanged. The first test finds the values by walking the material itself, so properties
 * added later are covered without being listed here.
 */
import { expect, test } from "vitest";
import { NullEngine } from "../engine/index.ts";
import { MeshDebugPlugin, PBRMaterial, StandardMaterial } from "../materials/index.ts";
import { Scene } from "../scene/index.ts";
import { Texture } from "../textures/index.ts";
import { SeenValues } from "./seenValues.ts";

const scene = new Scene(new NullEngine());

/** The numbers and switches of an object and of all that belongs to it, with their property paths. */
function findPlainValues(owner: object, path = ""): { owner: Record<string, unknown>; name: string; path: string }[] {
	return Object.entries(owner).flatMap(([name, value]) => {
		if (value && typeof value === "object") {
			return findPlainValues(value, `${path}${name}.`);
		}
		return [{ owner: owner as Record<string, unknown>, name, path: path + name }];
	});
}

test.each([PBRMaterial, StandardMaterial])("any value of a material that changes is seen: %o", (Class) => {
	const material = new Class("paint", scene);
	const seen = new SeenValues();
	seen.seeAll(material);
	expect(seen.areSame()).toBe(true);
	const values = findPlainValues(material);
	// Three samples, one of them on a nested object and one on a colour, prove that the walk
	// reached them; an empty walk would miss nothing and pass.
	expect(values.map(({ path }) => path)).toEqual(expect.arrayContaining(["alpha", "emissiveColor.g", "detailMap.bumpLevel"]));
	const missed = values.filter(({ owner, name }) => {
		const before = owner[name];
		// A string differs from every number and switch, so this is a change whatever stood there.
		// It is undone before the next value's turn.
		owner[name] = "another";
		const isMissed = seen.areSame();
		owner[name] = before;
		return isMissed;
	});
	expect(missed).toEqual([]);
	expect(seen.areSame()).toBe(true);
});

test("a material with something that changes in itself is never taken for the same", () => {
	const textured = new StandardMaterial("painted", scene);
	textured.detailMap.texture = new Texture(null, scene);
	const wired = new PBRMaterial("wired", scene);
	new MeshDebugPlugin(wired);
	for (const material of [textured, wired]) {
		const seen = new SeenValues();
		// Here `seeAll` gives up and forgets everything, and with nothing seen `areSame` is false.
		seen.seeAll(material);
		expect(seen.areSame()).toBe(false);
	}
});
