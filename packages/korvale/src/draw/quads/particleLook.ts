import { Matrix } from "../../maths/matrix.ts";
import { sortGradients } from "../../particles/gradients.ts";
import { type BaseParticleSystem, type ColorGradient, ParticleSystem } from "../../particles/index.ts";
import { tsl, type Value } from "../shaderWords.ts";
import { CardValues } from "./cardValues.ts";
import { getSheet } from "./particleSheet.ts";
import type { Quad } from "./quadShader.ts";

const { vec4, mix } = tsl;

const rows = [
	"offset",
	"color1",
	"color2",
	"colorDead",
	/** First cell, number of cells, runs through them in a life, cells in a line. */
	"cells",
	/** Of a cell or the whole picture: top, width, height; and whether particles begin with any cell. */
	"part",
	/** Rows of the matrix of the space in which particles fly. */
	"x",
	"y",
	"z",
	"center",
] as const;

const theWorld = Matrix.Identity();

/** What a shader knows of one particle. */
export interface ShownParticle extends Pick<Quad, "corner"> {
	place: Value;
	turn: Value;
	width: Value;
	height: Value;
	/** What share of its life has passed. */
	moment: Value;
	/** Random numbers from 0 to 1, which decide about its colour and its first cell. */
	luck: Value;
	cellLuck: Value;
	/** Speed in the three directions, for squares that face it. */
	way?: Value;
}

/** The values of a system that decide how its particles look. They work in the shader, for all particles at once. */
export class ParticleLook {
	private readonly values = new CardValues(rows);
	/** Of a colour gradient: position, and two colours for each point. */
	private points = new CardValues<string>([]);
	/** The shader must be made anew when it differs. */
	pointCount = 0;

	update(system: BaseParticleSystem): void {
		const { values } = this;
		const { worldOffset, color1, color2, colorDead } = system;
		values.write("offset", worldOffset.x, worldOffset.y, worldOffset.z);
		values.write("color1", color1.r, color1.g, color1.b, color1.a);
		values.write("color2", color2.r, color2.g, color2.b, color2.a);
		values.write("colorDead", colorDead.r, colorDead.g, colorDead.b, colorDead.a);
		const { first, count, runs, columns, top, width, height } = getSheet(system);
		values.write("cells", first, count, runs, columns);
		values.write("part", top, width, height, system.spriteRandomStartCell ? 1 : 0);
		const isCounted = system instanceof ParticleSystem;
		const { m } = isCounted && system.isLocal ? system._getEmitterMatrix() : theWorld;
		values.write("x", m[0]!, m[1]!, m[2]!);
		values.write("y", m[4]!, m[5]!, m[6]!);
		values.write("z", m[8]!, m[9]!, m[10]!);
		values.write("center", m[12]!, m[13]!, m[14]!);
		this.updatePoints(isCounted ? (sortGradients(system.getColorGradients()) ?? []) : []);
	}

	private updatePoints(points: readonly ColorGradient[]): void {
		if (points.length !== this.pointCount) {
			this.pointCount = points.length;
			this.points = new CardValues(points.flatMap((_point, index) => [`${index}`, `${index}a`, `${index}b`]));
		}
		for (const [index, { gradient, color1, color2 = color1 }] of points.entries()) {
			this.points.write(`${index}`, gradient);
			this.points.write(`${index}a`, color1.r, color1.g, color1.b, color1.a);
			this.points.write(`${index}b`, color2.r, color2.g, color2.b, color2.a);
		}
	}

	read({ corner, place, turn, width, height, moment, luck, cellLuck, way }: ShownParticle): Quad {
		const row = (name: (typeof rows)[number]) => this.values.row(name);
		const carried = (vector: Value) => row("x").xyz.mul(vector.x).add(row("y").xyz.mul(vector.y)).add(row("z").xyz.mul(vector.z));
		const [cells, part] = [row("cells"), row("part")];
		const start = cellLuck.mul(part.w).mul(cells.y).floor();
		const passed = start.add(moment.min(0.9999).mul(cells.y).mul(cells.z).floor()).toVar();
		const cell = cells.x.add(passed.sub(passed.div(cells.y).floor().mul(cells.y))).toVar();
		const line = cell.add(0.5).div(cells.w).floor().toVar();
		return {
			corner,
			place: vec4(carried(place).add(row("center").xyz).add(row("offset").xyz), turn),
			size: tsl.vec2(width, height),
			part: vec4(cell.sub(line.mul(cells.w)).mul(part.y), part.x.add(line.mul(part.z)), part.y, part.z),
			color: this.pointCount > 0 ? this.readPoints(moment, luck) : mix(mix(row("color1"), row("color2"), luck), row("colorDead"), moment),
			...(way && { way: carried(way) }),
		};
	}

	private readPoints(moment: Value, luck: Value): Value {
		const colorAt = (index: number) => mix(this.points.row(`${index}a`), this.points.row(`${index}b`), luck);
		let color = colorAt(0);
		for (let index = 1; index < this.pointCount; index++) {
			const [before, after] = [this.points.row(`${index - 1}`).x, this.points.row(`${index}`).x];
			color = mix(color, colorAt(index), moment.sub(before).div(after.sub(before).max(1e-6)).saturate());
		}
		return color;
	}
}
