import { open } from "node:fs/promises";
import { basename, extname } from "node:path";

/** With which files of these kinds begin. */
const beginnings: Record<string, string> = {
	".hdr": "#?",
	".exr": "\x76\x2f\x31\x01",
	".zip": "PK",
	".usdz": "PK",
	".glb": "glTF",
};

const webPage = /^\s*<(!doctype html|html|head|body|h1)/i;
const imageExtensions = /\.(png|jpe?g|webp)$/i;
/** More would fill the memory of any GPU. */
const maxPixels = 2 ** 29;

type Measure = (path: string) => Promise<{ width: number; height: number }>;

async function readBeginning(path: string): Promise<string> {
	const file = await open(path);
	try {
		const { buffer, bytesRead } = await file.read(Buffer.alloc(64), 0, 64, 0);
		return buffer.toString("latin1", 0, bytesRead);
	} finally {
		await file.close();
	}
}

/** Fails for a file that isn't what its name says. Servers answer with web pages where there is nothing, and say that all is well. */
export async function checkContent(path: string, measure: Measure): Promise<void> {
	const refuse = (reason: string) => new Error(`"${basename(path)}" ${reason}`);
	const beginning = await readBeginning(path);
	if (webPage.test(beginning) && !/\.html?$/i.test(path)) {
		throw refuse("is a web page");
	}
	if (imageExtensions.test(path)) {
		const { width, height } = await measure(path).catch(() => {
			throw refuse("is not an image");
		});
		if (width * height > maxPixels) {
			throw refuse(`has ${width} × ${height} pixels, which is too large`);
		}
	}
	const kind = extname(path).toLowerCase();
	if (Object.hasOwn(beginnings, kind) && !beginning.startsWith(beginnings[kind]!)) {
		throw refuse(`is not a valid ${kind} file`);
	}
}
