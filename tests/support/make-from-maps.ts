import { existsSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { PlainRecord } from "korvale";
import sharp, { type Sharp } from "sharp";
import { makeMaterial } from "../../src/marketplace/make-material.ts";
import type { WebThread } from "../../src/tools/web/ask-web.ts";
import { packNormalParallax, packOrm } from "../../src/tools/web/pack-textures.ts";
import { images } from "./file-shell.ts";

/** Packs here what the application packs in a thread. */
export const packer = {
	async ask(name: string, { to, ...maps }: Record<string, string>) {
		const pack = name === "packOrm" ? packOrm(images, maps) : packNormalParallax(images, maps["normal"]!, maps["displacement"]!);
		writeFileSync(to!, await pack);
	},
} as unknown as WebThread;

/** Writes one-coloured maps of these names, and the material that uses them. Tests that call it mock the shell. */
export async function makeFromMaps(
	maps: Record<string, string>,
	change: Record<string, (picture: Sharp) => Sharp> = {},
): Promise<{ record: PlainRecord; folder: string }> {
	const folder = mkdtempSync(join(tmpdir(), "maps-"));
	for (const [name, color] of Object.entries(maps)) {
		const edge = name.includes("rough") ? 8 : 4; // maps of a set may differ
		const picture = sharp({ create: { width: edge, height: edge, channels: 3, background: color } });
		await (change[name]?.(picture) ?? picture).toFile(join(folder, name));
	}
	await makeMaterial({ id: "rusty_metal", name: "Wall" }, Object.keys(maps), { folder, target: "assets/wall" }, packer, () => {});
	const file = join(folder, "Wall.material");
	return { record: existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : {}, folder };
}
