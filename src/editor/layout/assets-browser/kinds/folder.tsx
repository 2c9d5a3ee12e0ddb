import { files, paths } from "desktop-shell/page";
import { Folder } from "lucide-react";
import { useEffect, useState } from "react";
import type { AssetProps } from "../asset-kind.ts";

/** Downloaded assets bring a picture of themselves along. */
const isPreview = (name: string) => name.startsWith("editor_preview") && /\.(png|jpg|jpeg)$/.test(name);

/** How a folder shows that is no asset of its own. */
export function FolderPicture({ path }: AssetProps) {
	const [preview, setPreview] = useState<string>();
	useEffect(() => {
		let isShown = true;
		files.list(path).then(
			(entries) => {
				const found = entries.find(({ name }) => isPreview(name));
				if (isShown && found) {
					setPreview(paths.join(path, found.name));
				}
			},
			() => {}, // it vanished, or nobody may look into it
		);
		return () => {
			isShown = false;
		};
	}, [path]);
	if (preview) {
		return <img src={preview} alt="" draggable={false} className="m-auto size-20 rounded-lg object-cover" />;
	}
	return <Folder size={80} strokeWidth={1} className="m-auto fill-foreground/10 text-foreground/75" />;
}
