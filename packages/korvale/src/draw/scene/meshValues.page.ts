import { type Mesh, MeshBuilder, NullEngine, Scene } from "../../index.ts";
import { LightMasks } from "../lights/lightMasks.ts";
import { MeshCopy } from "./meshCopy.ts";
import { MeshValues } from "./meshValues.ts";

/** Two meshes that stay side by side pass by a hundred lights. Gives the highest entry that they ever had. */
export function walkPastLights(): number {
	const scene = new Scene(new NullEngine());
	const values = new MeshValues(new LightMasks());
	const copies = ["a", "b"].map((name) => new MeshCopy(MeshBuilder.CreateBox(name, {}, scene)));
	let highest = 0;
	for (let light = 0; light < 100; light++) {
		for (const copy of copies) {
			copy.look.shown = copy.mesh as Mesh; // as made above
			copy.look.hiddenLights = `${light},`;
			copy.look.hasOverlay = light % 10 === 9;
			values.assign(copy);
			highest = Math.max(highest, copy.meshEntry);
		}
		const [a, b] = copies.map(({ meshEntry }) => meshEntry);
		if ((a === b) !== (light % 10 !== 9)) {
			throw new Error(`At light ${light} the entries are ${a} and ${b}.`);
		}
	}
	return highest;
}
