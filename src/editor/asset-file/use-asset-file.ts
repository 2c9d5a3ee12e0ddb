import { useEffect, useState } from "react";
import { useRedraw } from "../../ui/use-redraw.ts";
import { AssetFile, type AssetFileOptions } from "./asset-file.ts";

/** Opens an asset for as long as a component shows it, and draws that anew when the file moves or turns out to be damaged. */
export function useAssetFile<C extends object>(getOptions: () => AssetFileOptions<C>): AssetFile<C> {
	const redraw = useRedraw();
	const [file] = useState(() => new AssetFile(getOptions()));
	useEffect(() => {
		file.onChanged.add(redraw);
		void file.open();
		return () => file.close();
	}, [file, redraw]);
	return file;
}
