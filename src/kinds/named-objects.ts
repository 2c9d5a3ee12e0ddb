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
 * Scripts name the objects that they work with by id, decals the mesh that they lie on, and water what it mirrors. Those that came
 * along in a copy, an import or a link are meant there, not their sources: `names` maps the old names to the new ones.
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
