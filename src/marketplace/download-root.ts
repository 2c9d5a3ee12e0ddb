import { paths } from "desktop-shell/page";
import type { MarketplaceProvider } from "./provider.ts";

const rootKey = (projectPath: string) => (projectPath ? `marketplace-download-${projectPath}` : "marketplace-download-path");

/** As the user has entered it: a folder of the project, or an absolute path. */
export const getDownloadRoot = (projectPath: string): string => localStorage.getItem(rootKey(projectPath)) || "assets";

/** "\\server\folder": in a page's URL, it would be another host. */
export const isOnServer = (root: string): boolean => root.startsWith("\\\\");

export const setDownloadRoot = (projectPath: string, root: string): void =>
	localStorage.setItem(rootKey(projectPath), isOnServer(root) ? "" : root);

export function getRootFolder(projectPath: string): string {
	const root = getDownloadRoot(projectPath);
	return paths.normalize(paths.isAbsolute(root) ? root : paths.join(paths.dirname(projectPath), root));
}

/** The folder for the files of an asset. */
export const getAssetDir = ({ id }: MarketplaceProvider, assetId: string, projectPath: string): string =>
	paths.join(getRootFolder(projectPath), id, assetId);
