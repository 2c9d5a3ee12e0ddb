/*
 * Describes the inspector of CPU particle systems. Angular speed, size and colours are gradient
 * blocks: each shows its plain rows while the system has no gradient points, and a row for each
 * point once it has some. The other sections combine shared rows, cast to this type, with the
 * switches and the billboard list that stand only here.
 */
import { ParticleSystem } from "korvale";
import { isParticleSystem } from "../../../../tools/guards/particles.ts";
import type { Row } from "../../../fields/row-kinds.ts";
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
import { gradientBlock } from "./gradient-rows.ts";

const spin = gradientBlock({
	title: "Angular Speed",
	switchLabel: "Use Angular Speed Gradients",
	plainRows: spinRows as Row<ParticleSystem>[],
	list: "_angularSpeedGradients",
	// The first point, at position 0, takes the present minimum and maximum as its two factors, so
	// the range at birth stays what it was.
	addFirst: (system) => system.addAngularSpeedGradient(0, system.minAngularSpeed, system.maxAngularSpeed),
});

const size = gradientBlock({
	title: "Size",
	switchLabel: "Use Size Gradients",
	plainRows: rangeRows("minSize", "maxSize") as Row<ParticleSystem>[],
	list: "_sizeGradients",
	addFirst: (system) => system.addSizeGradient(0, system.minSize, system.maxSize),
});

const colors = gradientBlock({
	switchLabel: "Use Color Gradients",
	plainRows: colorRows as Row<ParticleSystem>[],
	list: "_colorGradients",
	// Clones keep the point apart from the system: editing the point's colours in place would
	// otherwise change `color1` and `color2` of the system too.
	addFirst: (system) => system.addColorGradient(0, system.color1.clone(), system.color2.clone()),
});

/** Particles that are simulated on the CPU. */
export const inspector: ObjectInspector<ParticleSystem> = {
	accepts: (object): object is ParticleSystem => isParticleSystem(object),
	rows: [
		...(commonSections as Row<ParticleSystem>[]),
		{
			kind: "section",
			title: "Transforms",
			rows: [
				...(motionRows as Row<ParticleSystem>[]),
				{ kind: "switch", label: "Is Local", property: "isLocal" },
				{ kind: "switch", label: "Is Billboard Based", property: "isBillboardBased" },
				{
					kind: "list",
					label: "Billboard Mode",
					property: "billboardMode",
					// The mode stays stored while the row is hidden.
					when: (system) => system.isBillboardBased,
					items: [
						{ text: "All", value: ParticleSystem.BILLBOARDMODE_ALL },
						{ text: "Y", value: ParticleSystem.BILLBOARDMODE_Y },
						{ text: "Stretched", value: ParticleSystem.BILLBOARDMODE_STRETCHED },
						{ text: "Stretched Local", value: ParticleSystem.BILLBOARDMODE_STRETCHED_LOCAL },
					],
				},
			],
		},
		textureSection as Row<ParticleSystem>,
		{
			kind: "section",
			title: "Emission",
			rows: [capacityRow(10_000, 10) as Row<ParticleSystem>, ...(emissionRows as Row<ParticleSystem>[]), spin, size],
		},
		{ kind: "section", title: "Colors", rows: [colors] },
		emitterSection as Row<ParticleSystem>,
		...(lastSections as Row<ParticleSystem>[]),
	],
};
