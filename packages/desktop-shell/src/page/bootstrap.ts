import type { WindowBootstrap } from "../messages.ts";
import { bootstrapGlobal } from "../urls.ts";

/** What the main process has passed to this window. Undefined in workers, in tests and in a browser that the user has opened. */
export const bootstrap: WindowBootstrap | undefined = (globalThis as { [bootstrapGlobal]?: WindowBootstrap })[bootstrapGlobal];

// Removed, because code that is loaded later shares these globals, and must not know the window's secret.
delete (globalThis as { [bootstrapGlobal]?: WindowBootstrap })[bootstrapGlobal];

const documentId = globalThis.crypto.randomUUID();

/** Sent with every message of this page. */
export const credentials = bootstrap ? `${bootstrap.id}.${bootstrap.secret}/${documentId}` : "";
