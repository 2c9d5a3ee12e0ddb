import { files, paths } from "desktop-shell/page";
import { Folder } from "lucide-react";
import { useLoaded } from "../../ui/use-loaded.ts";
import type { AssetProps } from "../kind.ts";

/** Downloaded assets bring a thumbnail along. */
async function findPreview(folder: string): Promise<string | null> {
	const preview = (await files.list(folder)).find(({ name }) => /^editor_preview.*\.(png|jpg|jpeg)$/.test(name));
	return preview ? paths.join(folder, preview.name) : null;
}

/** How a folder shows that is no asset of its own. */
export function FolderThumbnail({ path }: AssetProps) {
	const preview = useLoaded(path, findPreview);
	if (preview) {
		return <img src={preview} alt="" draggable={false} className="m-auto size-20 rounded-lg object-cover" />;
	}
	return <Folder size={80} strokeWidth={1} className="m-auto fill-foreground/10 text-foreground/75" />;
}
