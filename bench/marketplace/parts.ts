export { unzip } from "../../src/tools/workers/unzip.ts";
export { Marketplaces } from "../../tests/support/marketplaces.ts";
export { makeZip } from "../../tests/support/zip.ts";
