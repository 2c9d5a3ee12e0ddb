/*
 * Registers the model formats, with conversion left to a worker thread.
 */
import { registerFormats } from "./formats.ts";
import { requestConversion } from "./model-converter/request.ts";

registerFormats(requestConversion);
