import { reasonOf } from "../tools/reason.ts";
import { UnreachedError } from "../tools/web/ask-web.ts";
import type { MarketplaceProvider } from "./provider.ts";

const wasUnreached = (error: unknown): boolean => error instanceof Error && (error instanceof UnreachedError || wasUnreached(error.cause));

/** For panels and notices. The system's own messages for a missing network, such as "getaddrinfo ENOTFOUND", only go to the console. */
export const describeFailure = ({ title }: MarketplaceProvider, error: unknown, text = reasonOf(error)): string =>
	wasUnreached(error) ? `No connection to ${title}.` : text;
