import type { PlainRecord } from "../misc/plainRecord.ts";

/** Where the parts of the ".ktx2" decoder are. Tell before the first engine is made. */
export const Ktx2Decoder = {
	urls: {} as PlainRecord,

	configure(urls: PlainRecord): void {
		Ktx2Decoder.urls = { ...urls };
	},
};
