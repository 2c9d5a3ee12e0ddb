import type { PlainRecord } from "korvale";
import { isRecord } from "./files/unread-values.ts";

interface Carrier {
	metadata?: PlainRecord | null;
	/** Of water. */
	mirroredMeshes?: string[] | undefined;
}

interface Names {
	get(old: unknown): string | undefined;
}

/**
 * Scripts, decals and water refer to other objects by id. When these objects were copied, imported or linked along with them, the
 * copies are meant: `names` maps the old ids to the new ones.
 */
export function followObjects(carriers: Iterable<Carrier>, names: Names): void {
	for (const carrier of carriers) {
		const { metadata, mirroredMeshes } = carrier;
		const scripts: unknown[] = Array.isArray(metadata?.scripts) ? metadata.scripts : [];
		const values = scripts.filter(isRecord).flatMap(({ values }) => (isRecord(values) ? Object.values(values) : []));
		for (const value of values.filter(isRecord).filter(({ type }) => type === "entity")) {
			value.value = names.get(value.value) ?? value.value;
		}
		const decal: unknown = metadata?.decal;
		if (isRecord(decal) && decal.meshId) {
			decal.meshId = names.get(decal.meshId) ?? decal.meshId;
		}
		if (mirroredMeshes) {
			carrier.mirroredMeshes = mirroredMeshes.map((id) => names.get(id) ?? id);
		}
	}
}
