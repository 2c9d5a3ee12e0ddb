/*
 * Checks that `RoughnessChannel` switches both flags together and that storing the earlier pair
 * restores them.
 */
import { NullEngine, PBRMaterial, Scene } from "korvale";
import { expect, test } from "vitest";
import { RoughnessChannel } from "./roughness-channel.ts";

test("green takes the place of alpha, which comes back with an undo", () => {
	const material = new PBRMaterial("brick", new Scene(new NullEngine()));
	const roughness = new RoughnessChannel(material);
	// The getter returns a new object, so this pair keeps its values when the material changes.
	const before = roughness.channels;
	roughness.channels = roughness.withGreen(true);
	expect([material.useRoughnessFromMetallicTextureAlpha, material.useRoughnessFromMetallicTextureGreen]).toEqual([false, true]);
	roughness.channels = before;
	expect([material.useRoughnessFromMetallicTextureAlpha, material.useRoughnessFromMetallicTextureGreen]).toEqual([true, false]);
});
