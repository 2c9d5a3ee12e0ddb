import { tsl, type Value } from "../tsl.ts";

/** Fifteen spherical harmonics of three colours each, as bytes. */
export const texelsOfHarmonics = 12;
export const harmonicsInLine = 512;

/** What the view direction adds to a splat's colour. `direction` leads from the camera to the splat, in the splat's own space. */
export function readHarmonics(table: Value, number: Value, direction: Value): Value {
	const { int, ivec2, vec3 } = tsl;
	const line = number.div(harmonicsInLine).floor().toVar();
	const first = number.floor().sub(line.mul(harmonicsInLine)).mul(texelsOfHarmonics).toVar();
	const parts = Array.from({ length: texelsOfHarmonics }, (_, at) =>
		table.load(ivec2(int(first.add(at + 0.25)), int(line))).toVar(),
	).flatMap((texel) => [texel.x, texel.y, texel.z, texel.w]);
	const harmonic = (index: number) =>
		vec3(parts[index * 3]!, parts[index * 3 + 1]!, parts[index * 3 + 2]!)
			.mul(255)
			.sub(128)
			.div(128);

	const { x, y: up, z } = direction.normalize().toVar();
	// Files keep these in a world of their own, where y points down.
	const y = up.negate().toVar();
	const [xx, yy, zz] = [x.mul(x).toVar(), y.mul(y).toVar(), z.mul(z).toVar()];
	const factors = [
		y.mul(-0.488_602_5),
		z.mul(0.488_602_5),
		x.mul(-0.488_602_5),
		x.mul(y).mul(1.092_548_4),
		y.mul(z).mul(-1.092_548_4),
		zz.mul(2).sub(xx).sub(yy).mul(0.315_391_6),
		x.mul(z).mul(-1.092_548_4),
		xx.sub(yy).mul(0.546_274_2),
		y.mul(xx.mul(3).sub(yy)).mul(-0.590_043_6),
		x.mul(y).mul(z).mul(2.890_611_4),
		y.mul(zz.mul(4).sub(xx).sub(yy)).mul(-0.457_045_8),
		z.mul(zz.mul(2).sub(xx.mul(3)).sub(yy.mul(3))).mul(0.373_176_3),
		x.mul(zz.mul(4).sub(xx).sub(yy)).mul(-0.457_045_8),
		z.mul(xx.sub(yy)).mul(1.445_305_7),
		x.mul(xx.sub(yy.mul(3))).mul(-0.590_043_6),
	];
	return factors.map((factor, index) => harmonic(index).mul(factor)).reduce((sum, part) => sum.add(part));
}
