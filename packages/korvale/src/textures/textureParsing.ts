import type { PlainRecord } from "../misc/plainRecord.ts";
import { GetClass } from "../misc/registries.ts";
import { ResolveUrl } from "../misc/webRequest.ts";
import type { Scene } from "../scene/index.ts";
import type { BaseTexture } from "./baseTexture.ts";

interface ParsedTextureClass {
	_FromRecord(record: PlainRecord, scene: Scene, rootUrl: string): BaseTexture | null;
}

export const resolveUrl = (name: string | null | undefined, rootUrl: string): string | null => (name ? ResolveUrl(name, rootUrl) : null);

/** Builds the class that the record names; null when there is none of that name. */
export function DefaultTextureParser(record: PlainRecord, scene: Scene, rootUrl: string): BaseTexture | null {
	const type = GetClass(record.customType ?? "KORVALE.Texture") as ParsedTextureClass | undefined;
	if (typeof type?._FromRecord !== "function") {
		return null;
	}
	return type._FromRecord(record, scene, rootUrl);
}

/** Every serialized texture, whoever holds it, passes through `parser`. Replace it to lead loads elsewhere. */
export const TextureParsing: {
	parser: (record: PlainRecord, scene: Scene, rootUrl: string) => BaseTexture | null;
} = { parser: DefaultTextureParser };
