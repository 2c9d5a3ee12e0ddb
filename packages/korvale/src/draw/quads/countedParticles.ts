/*
 * Draws the particles of one system straight from the arrays that the processor fills. Three float
 * textures wrap those arrays, and the vertex shader looks up the texel that belongs to a square's
 * number. `show` compares the system's arrays, count and versions with those used last, and
 * uploads or reports a change only where they differ. The shader is described by `readQuad`, which
 * refers to the present textures, so textures and passes are given up together.
 */
import { DataTexture, FloatType, RGBAFormat } from "three/webgpu";
import type { ParticleSystem } from "../../particles/index.ts";
import { type ParticleNumbers, particlesInLine } from "../../particles/particleSystem.ts";
import { noteChange } from "../changes.ts";
import { tsl, type Value } from "../shaderWords.ts";
import { pictureNode } from "../textures/pictureNode.ts";
import { NumberedSquares, readCorner } from "./numberedSquares.ts";
import type { SystemCopy } from "./particleCopies.ts";
import { ParticleLook } from "./particleLook.ts";
import { QuadPasses } from "./quadPasses.ts";
import type { Quad, QuadLook } from "./quadShader.ts";

/** Numbers of particles on the graphics card, four each. */
class Table {
	private readonly texture: DataTexture;
	/**
	 * Differs from versions counted from zero up, so the first update uploads.
	 */
	private version = -1;

	constructor(numbers: Float32Array) {
		// The height is a whole number only if the array fills whole lines.
		this.texture = new DataTexture(numbers, particlesInLine, numbers.length / particlesInLine / 4, RGBAFormat, FloatType);
	}

	update(version: number): void {
		if (version !== this.version) {
			this.version = version;
			this.texture.needsUpdate = true;
			noteChange();
		}
	}

	read(particle: Value): Value {
		// Integer division gives the line, and the remainder below is the place in it.
		const line = particle.div(tsl.int(particlesInLine)).toVar();
		const place = particle.sub(line.mul(tsl.int(particlesInLine)));
		return pictureNode(this.texture).load(tsl.ivec2(place, line)).toVar();
	}

	dispose(): void {
		this.texture.dispose();
	}
}

/** Particles that the processor moves. Their numbers go to the graphics card as they stand. */
export class CountedParticles implements SystemCopy {
	private readonly system: ParticleSystem;
	private readonly look = new ParticleLook();
	private readonly squares = new NumberedSquares();
	private readonly passes = new QuadPasses((look) => this.readQuad(look));
	readonly drawn = this.passes.drawn;
	private count = 0;
	private numbers: ParticleNumbers;
	private tables: Record<"places" | "looks" | "speeds", Table>;

	constructor(system: ParticleSystem) {
		this.system = system;
		this.numbers = system._numbers;
		this.tables = makeTables(this.numbers);
	}

	show(hasPicture: boolean, looks: readonly QuadLook[]): void {
		const { system, look, squares } = this;
		const numbers = system._numbers;
		// The textures wrap particular arrays, so other arrays need new textures even if the count
		// is the same.
		if (numbers !== this.numbers) {
			this.forgetTables();
			this.numbers = numbers;
			this.tables = makeTables(numbers);
		}
		// Without a picture the count is 0, which also skips the uploads below. The tables keep
		// their old versions meanwhile, so they catch up as soon as something is drawn again.
		const count = hasPicture ? system.getActiveCount() : 0;
		if (count !== this.count) {
			this.count = squares.count = count;
			noteChange();
		}
		if (count > 0) {
			this.tables.places.update(numbers.version);
			this.tables.looks.update(numbers.looksVersion);
			// Only squares that face their way need to know it.
			if (looks[0]?.facing !== "camera") {
				this.tables.speeds.update(numbers.version);
			}
		}
		look.update(system);
		this.passes.show(squares.geometry, count > 0, looks, look.pointCount);
	}

	/** The shaders read them, too. */
	private forgetTables(): void {
		this.passes.dispose();
		for (const table of Object.values(this.tables)) {
			table.dispose();
		}
	}

	private readQuad({ facing }: QuadLook): Quad {
		const { square, corner } = readCorner();
		const { places, looks, speeds } = this.tables;
		const [place, state] = [places.read(square), looks.read(square)];
		// One stored random number serves twice: 0.1234 gives 0.9698 after multiplying by 97, and
		// 0.5106 after multiplying by 1009.
		return this.look.read({
			corner,
			place: place.xyz,
			moment: place.w,
			width: state.x,
			height: state.y,
			turn: state.z,
			// More random numbers, of the same one's later digits.
			luck: state.w.mul(97).fract(),
			cellLuck: state.w.mul(1009).fract(),
			...(facing !== "camera" && { way: speeds.read(square).xyz }),
		});
	}

	dispose(): void {
		this.forgetTables();
		this.squares.dispose();
	}
}

const makeTables = ({ places, looks, speeds }: ParticleNumbers) => ({
	places: new Table(places),
	looks: new Table(looks),
	speeds: new Table(speeds),
});
