/*
 * Describes the inspector of GPU particle systems, mostly by putting shared rows into sections.
 * Only the size of the random textures needs an adapter, `RandomTextures`, which offers two
 * textures of the system as a single number.
 */
import { CreateRandomTexture, type GPUParticleSystem } from "korvale";
import { isGPUParticleSystem } from "../../../../tools/guards/particles.ts";
import { getPowerOfTwoSizesUntil } from "../../../../tools/maths/power-of-two.ts";
import { on, type Row } from "../../../fields/row-kinds.ts";
import type { ObjectInspector } from "../object-inspector.ts";
import {
	capacityRow,
	colorRows,
	commonSections,
	emissionRows,
	lastSections,
	motionRows,
	rangeRows,
	spinRows,
	textureSection,
} from "./common-rows.ts";
import { emitterSection } from "./emitter-rows.ts";

/**
 * Shared rows are typed for no particular object. The cast is unchecked, so their properties must
 * exist on a GPU system.
 */
const rowsOf = (rows: readonly Row<never>[]) => rows as Row<GPUParticleSystem>[];

/** The size of the textures with random numbers. Changing it creates new numbers. */
class RandomTextures {
	constructor(private readonly _system: GPUParticleSystem) {}

	/**
	 * Reading one texture is enough, as the setter gives both the same size.
	 */
	get size(): number {
		return this._system._randomTexture.getSize().width;
	}

	set size(size: number) {
		const { _system: system } = this;
		// Each texture is replaced before the former one is disposed, so the system never refers
		// to a disposed texture. The name is copied first.
		for (const key of ["_randomTexture", "_randomTexture2"] as const) {
			const former = system[key];
			system[key] = CreateRandomTexture(size, system.getScene());
			system[key].name = former.name;
			former.dispose();
		}
	}
}

/** Particles that are simulated on the GPU. */
export const inspector: ObjectInspector<GPUParticleSystem> = {
	accepts: (object): object is GPUParticleSystem => isGPUParticleSystem(object),
	rows: [
		...rowsOf(commonSections),
		{ kind: "section", title: "Transforms", rows: rowsOf(motionRows) },
		textureSection as Row<GPUParticleSystem>,
		{
			kind: "section",
			title: "Emission",
			rows: [
				capacityRow(1_000_000, 100) as Row<GPUParticleSystem>,
				on(
					(system) => new RandomTextures(system),
					[
						{
							kind: "list",
							label: "Random Texture Size",
							property: "size",
							// Items are computed per editor because the limit comes from its
							// engine. A size of 1024 shows as "1024px" and is stored as the
							// number.
							items: (_textures, editor) =>
								getPowerOfTwoSizesUntil(editor.layout.preview.engine?.getCaps().maxTextureSize, 256).map((size) => ({
									text: `${size}px`,
									value: size,
								})),
						},
					],
				),
				...rowsOf(emissionRows),
				{ kind: "block", title: "Angular Speed", rows: rowsOf(spinRows) },
				{ kind: "block", title: "Size", rows: rowsOf(rangeRows("minSize", "maxSize")) },
			],
		},
		{ kind: "section", title: "Colors", rows: rowsOf(colorRows) },
		emitterSection as Row<GPUParticleSystem>,
		...rowsOf(lastSections),
	],
};
