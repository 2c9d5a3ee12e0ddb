import { files, paths } from "desktop-shell/page";
import { useEffect, useState } from "react";
import logo from "../../../../../assets/icon.svg";
import type { AssetKind, AssetProps } from "../asset-kind.ts";

/** The picture that the last save took. */
function ScenePicture({ path }: AssetProps) {
	const [preview, setPreview] = useState<string>();
	useEffect(() => {
		let isShown = true;
		const picture = paths.join(path, "preview.png");
		void files.stat(picture).then((status) => {
			if (isShown && status) {
				// Each save replaces it, and the page would go on showing the one that it knows.
				setPreview(`${picture}?${status.modified}`);
			}
		});
		return () => {
			isShown = false;
		};
	}, [path]);
	if (preview) {
		return <img src={preview} alt="" draggable={false} className="size-full rounded-lg object-cover ring-2 ring-purple-500 ring-inset" />;
	}
	return <img src={logo} alt="" draggable={false} className="m-auto size-16" />;
}

export const sceneFolder: AssetKind = {
	extensions: [".scene"],
	isPackage: true,
	Picture: ScenePicture,
};
