export { unzip } from "../../src/tools/web/unzip.ts";
export { Marketplaces } from "../../tests/support/marketplaces.ts";
export { makeZip } from "../../tests/support/zip.ts";
