// The script of the test page: everything that pages get, within reach of the tests.
import * as shell from "../page/index.ts";

Object.assign(globalThis, { shell });
