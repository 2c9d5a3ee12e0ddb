// `node templates/make-scene.mjs`: writes the scene of the templates anew, after the format has changed.
import { importTypescript } from "../scripts/run-typescript.mjs";

const { makeTemplateScene } = await importTypescript("tests/support/make-template-scene.ts");
await makeTemplateScene("templates/shared");
process.exit(0);
