import type { PlainRecord } from "../misc/plainRecord.ts";
import { GetClass } from "../misc/registries.ts";
import { ResolveUrl } from "../misc/webRequest.ts";
import type { Scene } from "../scene/index.ts";
import type { BaseTexture } from "./baseTexture.ts";

interface ParsedTextureClass {
	_FromRecord(record: PlainRecord, scene: Scene, rootUrl: string): BaseTexture | null;
}

export const resolveUrl = (name: string | null | undefined, rootUrl: string): string | null => (name ? ResolveUrl(name, rootUrl) : null);

/** Creates a texture of the class that the record names; null when it is unknown. */
export function DefaultTextureParser(record: PlainRecord, scene: Scene, rootUrl: string): BaseTexture | null {
	const type = GetClass(record.customType ?? "KORVALE.Texture") as ParsedTextureClass | undefined;
	if (typeof type?._FromRecord !== "function") {
		return null;
	}
	return type._FromRecord(record, scene, rootUrl);
}

/** All serialized textures are parsed by `parser`. Replace it to load other files. */
export const TextureParsing: {
	parser: (record: PlainRecord, scene: Scene, rootUrl: string) => BaseTexture | null;
} = { parser: DefaultTextureParser };
