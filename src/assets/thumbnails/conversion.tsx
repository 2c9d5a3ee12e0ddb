import { paths } from "desktop-shell/page";
import type { ComponentType } from "react";
import type { Editor } from "../../editor/main.tsx";
import { SpinnerUIComponent } from "../../ui/spinner.tsx";
import { type AssetName, isAsset } from "../index.ts";
import type { AssetProps } from "../kind.ts";

/** Files that are being converted, in this window. */
const converted = new Set<string>();

/** What shows once the file isn't being converted. */
export function convertibleThumbnail(Thumbnail: ComponentType<AssetProps>): ComponentType<AssetProps> {
	return (asset) => (converted.has(asset.path) ? <SpinnerUIComponent width={50} wrapperClass="m-auto" /> : <Thumbnail {...asset} />);
}

/** Converts all selected files of a kind at once. One failure doesn't stop the others. */
export async function convertSelected(
	{ layout: { assets } }: Editor,
	name: AssetName,
	convert: (path: string) => Promise<void>,
): Promise<void> {
	const started = assets.state.selectedKeys.filter((path) => isAsset(path, name) && !converted.has(path));
	await Promise.all(
		started.map(async (path) => {
			converted.add(path);
			void assets.refresh();
			try {
				await convert(path);
			} catch (error) {
				assets.report(`"${paths.basename(path)}" could not be converted`, error);
			} finally {
				converted.delete(path);
				void assets.refresh();
			}
		}),
	);
}
