/*
 * Shows an image file in the inspector together with its size in pixels. The size isn't read from
 * the file separately: the browser reports it once the picture has loaded, and the table is then
 * rendered again.
 */
import { Image } from "lucide-react";
import { useState } from "react";
import type { FileInspectorObject } from "../../tools/assets/file-inspector-object.ts";
import { useImageUrl } from "../../ui/image-url.ts";
import { Table, TableBody, TableCell, TableHead, TableHeader, TableRow } from "../../ui/table.tsx";
import { FilePreview } from "./header.tsx";

export function EditorInspectorImageComponent({ object }: { object: FileInspectorObject }) {
	const { url } = useImageUrl(object.absolutePath);
	// Both stay 0 until the image loads, so the table says "0px" before that or if loading fails.
	// Natural sizes don't depend on how large the image is drawn in the panel.
	const [size, setSize] = useState({ naturalWidth: 0, naturalHeight: 0 });
	return (
		<FilePreview icon={Image} object={object}>
			<div className="aspect-square w-full">
				<img
					src={url}
					alt=""
					draggable={false}
					className="size-full object-contain"
					onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) => setSize({ naturalWidth, naturalHeight })}
				/>
			</div>
			<Table>
				<TableHeader>
					<TableRow>
						<TableHead>Property</TableHead>
						<TableHead>Value</TableHead>
					</TableRow>
				</TableHeader>
				<TableBody>
					<TableRow>
						<TableCell>Width</TableCell>
						<TableCell>{`${size.naturalWidth}px`}</TableCell>
					</TableRow>
					<TableRow>
						<TableCell>Height</TableCell>
						<TableCell>{`${size.naturalHeight}px`}</TableCell>
					</TableRow>
				</TableBody>
			</Table>
		</FilePreview>
	);
}
