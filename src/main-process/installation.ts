import { readFileSync } from "node:fs";
import { join } from "node:path";

/** What a distributor of the application can configure for all users. Empty by default: nothing is sent, checked or signed in to. */
export interface Installation {
	/** Base URL to which usage is reported. */
	usageEndpoint: string;
	/** URL of a JSON file {version, page} that describes the latest release. */
	updateFeed: string;
	/** The application's client id at the 3-D model marketplace. */
	sketchfabClientId: string;
	/** Base URL (https) of shared node materials: JSON files, each named by its id. */
	materialSnippets: string;
	/** URLs of the pages in the menu "Help". Those without one aren't offered. */
	helpPages?: Record<string, string>;
	/** Base URLs of the asset services, by name. */
	marketplaces?: Record<string, string>;
}

export function readInstallation(applicationFolder: string): Installation {
	return JSON.parse(readFileSync(join(applicationFolder, "assets/installation.json"), "utf8"));
}
