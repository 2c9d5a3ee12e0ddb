import { application } from "desktop-shell/page";
import { Material, type PlainRecord, type Scene, Tools } from "korvale";
import { isRecord } from "../kinds/files/unread-values.ts";
import { UniqueNumber } from "../tools/tools.ts";
import { askWeb } from "../tools/web/ask-web.ts";

// Node materials that people share. Where they lie is a setting of the installation.

const getService = () => application.env["MATERIAL_SNIPPETS"];

export const hasSnippets = (): boolean => Boolean(getService());

/** Encoded, so that whatever is typed can only name a snippet. */
export function getSnippetUrl(service: string, id: string): string {
	if (new URL(service).protocol !== "https:") {
		throw new Error("snippets are only loaded by https");
	}
	const name = id.trim();
	if (/^\.*$/.test(name)) {
		throw new Error(`"${id}" is not a valid snippet id`);
	}
	return `${service.replace(/\/+$/, "")}/${encodeURIComponent(name)}`;
}

export async function loadSnippet(id: string): Promise<PlainRecord> {
	const record = await askWeb("getJson", { url: getSnippetUrl(getService() ?? "", id) });
	return isRecord(record) ? record : {};
}

/** The material gets its own id, since others may have imported the same snippet. */
export function parseSnippet(record: PlainRecord, scene: Scene): Material {
	const material = Material.Parse({ ...record, customType: "KORVALE.NodeMaterial" }, scene);
	if (!material) {
		throw new Error("the snippet holds no node material that can be drawn");
	}
	return Object.assign(material, { id: Tools.RandomId(), uniqueId: UniqueNumber.Get() });
}
