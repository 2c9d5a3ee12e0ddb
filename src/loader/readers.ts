import { requestConversion } from "../tools/model-converter/request.ts";
import { registerFormats } from "./formats.ts";

registerFormats(requestConversion);
