// Authentication: what every request must show before anything is done for it.
import { createHash, timingSafeEqual } from "node:crypto";
import type { IncomingMessage } from "node:http";

export const sessionCookie = "shell-session";

const digest = (text: string) => createHash("sha256").update(text).digest();

/** Takes the same time for every wrong guess. */
export function isSameSecret(given: string, expected: string): boolean {
	return timingSafeEqual(digest(given), digest(expected));
}

/** Why a page of another origin is turned away, or nothing: browsers tell who asks, other programs name nobody. */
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

	/** Why a request is turned away, or nothing. */
	refuse(request: IncomingMessage): string | undefined {
		return this.refuseStranger(request) ?? this.refuseSession(request);
	}

	/** All that can be asked of a window that just starts: it has no session yet, and learns nothing but its own URL. */
	refuseStranger(request: IncomingMessage): string | undefined {
		return request.headers.host === this.host ? refuseForeignPage(request, this.host) : "Unknown host.";
	}

	private refuseSession({ headers: { cookie = "" } }: IncomingMessage): string | undefined {
		const given = cookie
			.split(/;\s*/)
			.find((part) => part.startsWith(`${sessionCookie}=`))
			?.slice(sessionCookie.length + 1);
		return given !== undefined && isSameSecret(given, this.session) ? undefined : "No session.";
	}
}
