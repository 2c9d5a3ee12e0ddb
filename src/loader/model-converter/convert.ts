import type { Assimp } from "assimpjs";
import { type AssimpDocument, parseDocument } from "./document.ts";
import type { ConvertedImage, ConvertedMaterial, ConvertedModel } from "./model.ts";
import { readAnimations } from "./read-animations.ts";
import { readNodes } from "./read-nodes.ts";

/*
 * Formats that the engine can't read go through a converter, which describes them as JSON. That takes time, so it runs in a
 * thread, which also converts the long lists of that JSON to typed arrays. The page only has to build the objects.
 */

export const convertedExtensions = [".x", ".fbx", ".3ds", ".stl", ".dae", ".b3d", ".ms3d", ".lwo", ".dxf"] as const;

/** Fails when the converter can't read the file. */
export function convertModel(assimp: Assimp, fileName: string, bytes: Uint8Array): ConvertedModel[] {
	const list = new assimp.FileList();
	list.AddFile(fileName, /\.dae$/i.test(fileName) ? measureInCentimetres(toUtf8(bytes)) : bytes);
	const converted = assimp.ConvertFileList(list, "assjson");
	if (!converted.IsSuccess() || converted.FileCount() === 0) {
		throw new Error("it is damaged, or its extension is wrong");
	}
	const unit = /\.fbx$/i.test(fileName) ? readFbxUnit(bytes) : 1;
	const decoder = new TextDecoder();
	// Programs that write this format don't flip triangles below a mirrored node, and many write their models below one.
	const isOrderFinal = /\.x$/i.test(fileName);
	return Array.from({ length: converted.FileCount() }, (_, index) => ({
		...readDocument(parseDocument(decoder.decode(converted.GetFile(index).GetContent()))),
		isOrderFinal,
		isColorReplaced: /\.(fbx|3ds)$/i.test(fileName),
		unit,
	}));
}

/** The converter only reads UTF-8, but XML may be UTF-16. */
function toUtf8(bytes: Uint8Array): Uint8Array {
	const [first, second] = bytes;
	const encoding = first === 0xff && second === 0xfe ? "utf-16le" : first === 0xfe && second === 0xff ? "utf-16be" : null;
	return encoding ? new TextEncoder().encode(new TextDecoder(encoding).decode(bytes)) : bytes;
}

/** Where files state their unit, with one character for each byte. */
const readHead = (bytes: Uint8Array) => new TextDecoder("latin1").decode(bytes.subarray(0, 1 << 16));

/**
 * In centimetres. The converter ignores it. "OriginalUnitScaleFactor" is another value: the unit of the program in which the model
 * was made.
 */
function readFbxUnit(bytes: Uint8Array): number {
	const head = readHead(bytes);
	const text = /"UnitScaleFactor".*,\s*([^\s,]+)/.exec(head);
	// Binary files have three texts before the number, each with its length.
	const binary = /(?<!Original)UnitScaleFactor(?:S\W{4}\w*){3}D/.exec(head);
	const unit = binary ? new DataView(bytes.buffer, bytes.byteOffset).getFloat64(binary.index + binary[0].length, true) : Number(text?.[1]);
	return unit > 0 && unit < Number.POSITIVE_INFINITY ? unit : 1;
}

/**
 * The converter turns lengths into metres for this format only, but scenes use centimetres. Files that state no unit keep their
 * numbers.
 */
function measureInCentimetres(bytes: Uint8Array): Uint8Array {
	const unit = /<unit\b[^>]*?\bmeter\s*=\s*["']([^"']+)/.exec(readHead(bytes));
	if (!unit) {
		return bytes;
	}
	const [found, meters] = unit as unknown as [string, string]; // the expression has one group
	const end = unit.index + found.length;
	const centimetres = new TextEncoder().encode(String(Number(meters) * 100 || 1));
	const measured = new Uint8Array(bytes.length - meters.length + centimetres.length);
	measured.set(bytes.subarray(0, end - meters.length));
	measured.set(centimetres, end - meters.length);
	measured.set(bytes.subarray(end), end - meters.length + centimetres.length);
	return measured;
}

export function readDocument(document: AssimpDocument): ConvertedModel {
	const nodes = readNodes(document);
	return {
		nodes: nodes.nodes,
		materials: readMaterials(document),
		images: (document.textures ?? []).map(readImage),
		animations: readAnimations(document, nodes),
		isOrderFinal: false,
		isColorReplaced: false,
		unit: 1,
	};
}

const opacityKey = "$mat.opacity";

/** Some programs write 0 for opaque materials, though the value is the opacity. A completely invisible model is never intended. */
function readMaterials({ materials = [] }: AssimpDocument): ConvertedMaterial[] {
	const read = materials.map(({ properties = [] }) => ({ properties }));
	const isUnseen = read.every(({ properties }) => properties.some(({ key, value }) => key === opacityKey && value === 0));
	return isUnseen ? read.map(({ properties }) => ({ properties: properties.filter(({ key }) => key !== opacityKey) })) : read;
}

/** An image that can't be used becomes an empty one, because materials refer to images by index. */
function readImage({ formathint, data }: NonNullable<AssimpDocument["textures"]>[number]): ConvertedImage {
	const isUsable = typeof formathint === "string" && /^[a-z0-9]+$/i.test(formathint) && typeof data === "string";
	return isUsable
		? { extension: formathint.toLowerCase(), bytes: Uint8Array.from(atob(data), (character) => character.charCodeAt(0)) }
		: { extension: "", bytes: new Uint8Array() };
}
