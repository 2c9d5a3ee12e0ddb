import type { MarketplaceDownloadProgress } from "./records.ts";

const units = ["B", "KB", "MB", "GB"];

/** "1.5 KB" */
export function describeBytes(bytes: number): string {
	const step = bytes < 1 ? 0 : Math.min(units.length - 1, Math.floor(Math.log(bytes) / Math.log(1024)));
	return `${Number((bytes / 1024 ** step).toFixed(2))} ${units[step]}`;
}

/** Services don't always know how large their files are, and say nothing or something else. */
export function describeLoad(loaded: number, stated: number, seconds: number): MarketplaceDownloadProgress {
	const total = Math.max(stated, loaded);
	return { loaded, total, progress: stated > 0 ? Math.round((loaded / total) * 100) : 0, speed: seconds > 0 ? loaded / seconds : 0 };
}
