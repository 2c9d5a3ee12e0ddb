import { readFileSync } from "node:fs";
import { join } from "node:path";

/** What whoever ships the application decides for all its users. Empty: nothing is sent, asked or signed in to. */
export interface Installation {
	/** Base URL that takes the usage hooks. */
	usageEndpoint: string;
	/** URL of a JSON file {version, page} that names the newest release. */
	updateFeed: string;
	/** The application's identifier at the 3-D model marketplace. */
	sketchfabClientId: string;
	/** Base URL, by https, below which shared node materials lie as JSON, each under its id. */
	materialSnippets: string;
	/** URLs of the services of assets, by name. */
	marketplaces?: Record<string, string>;
}

export function readInstallation(applicationFolder: string): Installation {
	return JSON.parse(readFileSync(join(applicationFolder, "assets/installation.json"), "utf8"));
}
