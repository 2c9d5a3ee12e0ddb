/**
 * Makes random ids, limits numbers, converts angles and tags objects. Tags live in one weak map
 * that the tag methods share, so a tagged object gets no extra field and can still be garbage
 * collected.
 */
const tagsOf = new WeakMap<object, Set<string>>();

export const Tools = {
	RandomId(): string {
		// `randomUUID` is missing on pages that are served without encryption.
		if (typeof crypto.randomUUID === "function") {
			return crypto.randomUUID();
		}
		const bytes = crypto.getRandomValues(new Uint8Array(16));
		// Sets the version and variant bits of a version 4 UUID: 0xff becomes 0x4f here and 0xbf
		// in byte 8.
		bytes[6] = (bytes[6]! & 0x0f) | 0x40;
		bytes[8] = (bytes[8]! & 0x3f) | 0x80;
		const digits = Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0")).join("");
		return digits.replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-");
	},

	Clamp(value: number, min = 0, max = 1): number {
		// If `min` is above `max`, the result is `max`.
		return Math.min(max, Math.max(min, value));
	},

	ToRadians(degrees: number): number {
		return (degrees * Math.PI) / 180;
	},

	ToDegrees(radians: number): number {
		return (radians * 180) / Math.PI;
	},

	/** Several tags are parted by spaces. */
	AddTags(target: object, tags: string): void {
		const known = tagsOf.get(target) ?? new Set();
		for (const tag of tags.split(/\s+/).filter(Boolean)) {
			known.add(tag);
		}
		tagsOf.set(target, known);
	},

	HasTag(target: object, tag: string): boolean {
		return tagsOf.get(target)?.has(tag) ?? false;
	},

	GetTags(target: object): string {
		return [...(tagsOf.get(target) ?? [])].join(" ");
	},

	/** Without `tags` all of them go. */
	RemoveTags(target: object, tags?: string): void {
		if (tags === undefined) {
			tagsOf.delete(target);
			return;
		}
		// Empty pieces need no filter here, since `AddTags` never stores an empty tag.
		for (const tag of tags.split(/\s+/)) {
			tagsOf.get(target)?.delete(tag);
		}
	},
};
