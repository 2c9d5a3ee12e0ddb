// Authentication: what every request must contain before it is answered.
import { createHash, timingSafeEqual } from "node:crypto";
import type { IncomingMessage } from "node:http";

export const sessionCookie = "shell-session";

const digest = (text: string) => createHash("sha256").update(text).digest();

/** Takes the same time for every wrong secret, so that it can't be guessed byte by byte. */
export function isSameSecret(given: string, expected: string): boolean {
	return timingSafeEqual(digest(given), digest(expected));
}

/** Why a page of another origin is refused; undefined when it isn't. Browsers send the origin, other programs don't. */
export function refuseForeignPage({ headers }: IncomingMessage, ownHost: string): string | undefined {
	const { origin } = headers;
	if (origin !== undefined && origin !== `http://${ownHost}`) {
		return "Foreign origin.";
	}
	const site = headers["sec-fetch-site"];
	return site === undefined || site === "same-origin" || site === "none" ? undefined : "Foreign site.";
}

export class RequestAuth {
	constructor(
		private readonly host: string,
		private readonly session: string,
	) {}

	/** Why a request is refused; undefined when it isn't. */
	refuse(request: IncomingMessage): string | undefined {
		return this.refuseStranger(request) ?? this.refuseSession(request) ?? this.refuseServiceWorker(request);
	}

	/** The only request that a new window can make before it has its secret. The answer is only the window's own URL. */
	refuseStranger(request: IncomingMessage): string | undefined {
		return request.headers.host === this.host ? refuseForeignPage(request, this.host) : "Unknown host.";
	}

	/** A game's would answer for all pages of the application, and the browser would keep it for all later starts. */
	private refuseServiceWorker({ headers }: IncomingMessage): string | undefined {
		return headers["service-worker"] === undefined ? undefined : "No service workers.";
	}

	private refuseSession({ headers: { cookie = "" } }: IncomingMessage): string | undefined {
		const given = cookie
			.split(/;\s*/)
			.find((part) => part.startsWith(`${sessionCookie}=`))
			?.slice(sessionCookie.length + 1);
		return given !== undefined && isSameSecret(given, this.session) ? undefined : "No session.";
	}
}
