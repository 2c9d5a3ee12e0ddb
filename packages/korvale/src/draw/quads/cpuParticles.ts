/*
 * Gathers the particles of several systems into shared data textures, so that one geometry can
 * show them all. `update` first lays the systems out in lines if their counts or arrays have
 * changed, then copies new particle numbers, then writes the values of each system's look. In the
 * shader, `readQuad` goes the other way: from the number of a quad to its line, from the line to
 * its system, and from there to that system's values. Layout, copying and shader must agree on the
 * length of a line.
 */
import type { ParticleSystem } from "../../particles/index.ts";
import type { ParticleNumbers } from "../../particles/particleSystem.ts";
import { noteChange } from "../changes.ts";
import { tsl } from "../tsl.ts";
import { writeNumbers } from "../valueTable.ts";
import { GrowingTable } from "./growingTable.ts";
import { findMiddle, getLookRows, readLook, writeLook } from "./particleLook.ts";
import { QuadPasses } from "./quadPasses.ts";
import type { Quad, QuadLook } from "./quadShader.ts";
import { readQuadCorner, VertexIdQuads } from "./vertexIdQuads.ts";

const particlesInLine = 64;

/** What was taken over of a system. */
interface Taken {
	numbers: ParticleNumbers;
	version: number;
	looksVersion: number;
	count: number;
}

/**
 * Particles that the CPU moves, of all systems that look alike: drawn with one call, however many systems they are of. Each
 * system has whole lines of the data textures.
 */
export class CpuParticles {
	private readonly pointCount: number;
	private readonly positions = new GrowingTable(particlesInLine);
	private readonly looks = new GrowingTable(particlesInLine);
	private readonly speeds = new GrowingTable(particlesInLine);
	/** For each line that is drawn: its system, and how many particles it has. */
	private readonly lines = new GrowingTable(1);
	/** Values of the systems, each in a line of its own. */
	private readonly values: GrowingTable;
	private readonly rowIndices: ReadonlyMap<string, number>;
	private readonly quads = new VertexIdQuads();
	private readonly passes = new QuadPasses((look) => this.readQuad(look));
	readonly drawn = this.passes.drawn;
	readonly middle = this.passes.middle;
	/** When the scene last had a system that looks so. */
	lastListed = 0;
	/**
	 * In the order of the systems at the last layout, which `takeNumbers` relies on when it looks
	 * up entries by index.
	 */
	private taken: Taken[] = [];
	private hasNewValues = false;

	constructor(pointCount: number) {
		this.pointCount = pointCount;
		const rows = getLookRows(pointCount);
		// The place of a name in the list becomes its column in `values`, for writing as well as
		// for reading.
		this.rowIndices = new Map(rows.map((name, index) => [name, index]));
		this.values = new GrowingTable(rows.length);
	}

	update(systems: readonly ParticleSystem[], looks: readonly QuadLook[]): void {
		const counts = systems.map((system) => system.getActiveCount());
		// Counts of 100, 10 and 0 take 2, 1 and 0 lines, which makes 192 quads.
		const lineCount = counts.reduce((sum, count) => sum + Math.ceil(count / particlesInLine), 0);
		// A changed count matters even within the same number of lines, as `lines` stores how many
		// particles each has.
		const isLaidOut =
			counts.length === this.taken.length &&
			counts.every((count, index) => count === this.taken[index]!.count && systems[index]!._numbers === this.taken[index]!.numbers);
		if (!isLaidOut) {
			this.layOut(systems, counts, lineCount);
			noteChange();
		}
		// Must follow the layout, as it needs an entry in `taken` for each system and room in the
		// tables.
		this.takeNumbers(systems, looks[0]?.facing !== "camera");
		this.values.reserve(systems.length);
		for (const [index, system] of systems.entries()) {
			writeLook(system, (row, x, y, z, w) => this.writeValue(index, row, x, y, z, w));
		}
		if (this.hasNewValues) {
			this.hasNewValues = false;
			this.values.upload();
			noteChange();
		}
		this.quads.count = lineCount * particlesInLine;
		// Fills the same object that `middle` exposes, so whoever holds it sees the new place.
		findMiddle(systems, this.passes.middle);
		// Also without any particles: so the shader is there when they come.
		this.passes.show(this.quads.geometry, true, looks);
	}

	private layOut(systems: readonly ParticleSystem[], counts: readonly number[], lineCount: number): void {
		for (const table of [this.positions, this.looks, this.speeds, this.lines]) {
			table.reserve(lineCount);
		}
		let line = 0;
		for (const [index, count] of counts.entries()) {
			// A system with 100 particles gets two lines, with 64 and 36 particles. An empty one
			// gets none.
			for (let first = 0; first < count; first += particlesInLine, line++) {
				this.lines.numbers[line * 4] = index;
				this.lines.numbers[line * 4 + 1] = Math.min(particlesInLine, count - first);
			}
		}
		this.lines.upload();
		// Versions of -1 make `takeNumbers` copy all systems again. That is needed because their
		// lines may have shifted, and because tables that have grown start with empty arrays.
		this.taken = systems.map(({ _numbers }, index) => ({ numbers: _numbers, version: -1, looksVersion: -1, count: counts[index]! }));
	}

	/** Velocities only where quads face them. */
	private takeNumbers(systems: readonly ParticleSystem[], needsSpeeds: boolean): void {
		let [first, hasMoved, hasNewLooks] = [0, false, false];
		for (const [index, { _numbers: numbers }] of systems.entries()) {
			const taken = this.taken[index]!; // laid out just now
			const size = taken.count * 4;
			if (taken.version !== numbers.version && size > 0) {
				// Copies only the active particles. What is left in the rest of the last line is
				// hidden by the shader.
				this.positions.numbers.set(numbers.positions.subarray(0, size), first);
				if (needsSpeeds) {
					this.speeds.numbers.set(numbers.speeds.subarray(0, size), first);
				}
				hasMoved = true;
			}
			if (taken.looksVersion !== numbers.looksVersion && size > 0) {
				this.looks.numbers.set(numbers.looks.subarray(0, size), first);
				hasNewLooks = true;
			}
			// Noted for empty systems, too. Once they get particles their count differs, and the
			// new layout sets both versions back to -1.
			taken.version = numbers.version;
			taken.looksVersion = numbers.looksVersion;
			// Moves on by whole lines, as `layOut` does: 100 particles take 2 × 64 × 4 = 512
			// numbers.
			first += Math.ceil(taken.count / particlesInLine) * particlesInLine * 4;
		}
		if (hasMoved) {
			this.positions.upload();
			if (needsSpeeds) {
				this.speeds.upload();
			}
		}
		if (hasNewLooks) {
			this.looks.upload();
		}
		if (hasMoved || hasNewLooks) {
			noteChange();
		}
	}

	private writeValue(system: number, row: string, x: number, y: number, z: number, w: number): void {
		const { numbers } = this.values;
		// Each system has one line with a texel per row. With 10 rows, row 3 of system 2 starts at
		// (2 × 10 + 3) × 4 = 92.
		const at = (system * this.rowIndices.size + this.rowIndices.get(row)!) * 4;
		if (writeNumbers(numbers, at, x, y, z, w)) {
			this.hasNewValues = true;
		}
	}

	private readQuad({ facing }: QuadLook): Quad {
		const { int } = tsl;
		const { quad, corner } = readQuadCorner();
		const line = quad.div(int(particlesInLine)).toVar();
		const at = quad.sub(line.mul(int(particlesInLine))).toVar();
		const [position, state, owner] = [this.positions.read(at, line), this.looks.read(at, line), this.lines.read(int(0), line)];
		// Half is added because `int` cuts off decimals: a 3 read as 2.9999 would otherwise become
		// system 2.
		const system = int(owner.x.add(0.5)).toVar();
		// With 36 particles in a line the limit is 35.5, so place 35 is drawn and place 36 is not.
		const isThere = tsl.float(at).lessThan(owner.y.sub(0.5));
		const row = (name: string) => this.values.read(int(this.rowIndices.get(name)!), system);
		return readLook(row, this.pointCount, {
			corner,
			position: position.xyz,
			normalizedAge: position.w,
			// The rest of a line is quads without a size.
			width: tsl.select(isThere, state.x, 0),
			height: tsl.select(isThere, state.y, 0),
			rotation: state.z,
			// More random numbers, of the same one's later digits.
			random: state.w.mul(97).fract(),
			cellRandom: state.w.mul(1009).fract(),
			...(facing !== "camera" && { velocity: this.speeds.read(at, line).xyz }),
		});
	}

	dispose(): void {
		for (const table of [this.positions, this.looks, this.speeds, this.lines, this.values]) {
			table.dispose();
		}
		this.quads.dispose();
		this.passes.dispose();
	}
}
