/*
 * Checks which lights `LightMasks` picks for a box beside a row of lamps ten units apart, and when
 * its `version` rises. Each test builds its own scene; `listShown` updates the masks, then turns
 * the hidden indices into bits and those back into names, in scene order.
 */
import { expect, test } from "vitest";
import { DirectionalLight, HemisphericLight, type Mesh, MeshBuilder, NullEngine, PointLight, Scene, Vector3 } from "../../index.ts";
import { LightMasks } from "./lightMasks.ts";

function createStreet(length = 20) {
	const scene = new Scene(new NullEngine());
	const lamps = Array.from({ length }, (_, number) => new PointLight(`lamp ${number}`, new Vector3(number * 10, 5, 0), scene));
	new DirectionalLight("sun", new Vector3(0, -1, 0), scene);
	new HemisphericLight("sky", new Vector3(0, 1, 0), scene);
	const box = MeshBuilder.CreateBox("box", {}, scene);
	const masks = new LightMasks();
	const update = () => {
		// Nothing renders here, and the masks read world matrices and the box's bounding sphere,
		// so moves must be applied first.
		for (const node of [...scene.lights, box]) {
			node.computeWorldMatrix(true);
		}
		masks.update(scene.lights, true);
	};
	const listShown = (mesh: Mesh, max: number) => {
		update();
		const bits = masks.bitsFor(masks.hiddenFrom(mesh, max), max);
		// Each number holds 24 lights: index 99 is bit 3 of `bits[4]`.
		return scene.lights
			.filter((_, index) => Math.floor(bits[Math.floor(index / 24)]! / 2 ** (index % 24)) % 2 === 1)
			.map(({ name }) => name);
	};
	return { lamps, box, masks, update, listShown };
}

test("suns and skies always count, and of many lamps those that are strongest at the mesh", () => {
	const { lamps, box, listShown } = createStreet();
	box.position.x = 150;
	expect(listShown(box, 5)).toEqual(["lamp 14", "lamp 15", "lamp 16", "sun", "sky"]);
	lamps[0]!.intensity = 10_000;
	// 10,000 rounds to 8192; over a squared distance of 22,525 that is 0.36, against lamp 15's
	// 0.04. Lamps 14 and 16 tie at 0.008, and the lower index wins.
	expect(listShown(box, 5)).toEqual(["lamp 0", "lamp 14", "lamp 15", "sun", "sky"]);
	expect(listShown(box, 100)).toHaveLength(22);
});

test("the last of 100 lamps on a street lights what stands below it", () => {
	const { lamps, box, listShown } = createStreet(100);
	box.position.x = lamps.at(-1)!.position.x;
	expect(listShown(box, 4)).toEqual(["lamp 98", "lamp 99", "sun", "sky"]);
});

test("a torch that flickers a little changes nothing", () => {
	const { lamps, masks, update } = createStreet();
	update();
	const { version } = masks;
	// Its log2, about 0.26, rounds to 0, so the strength stays 1.
	lamps[0]!.intensity = 1.2;
	update();
	expect(masks.version).toBe(version);
	lamps[0]!.position.x = 5;
	update();
	expect(masks.version).toBe(version + 1);
});
