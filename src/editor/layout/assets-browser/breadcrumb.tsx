/*
 * Shows the browsed folder as a row of links, from the project folder down to the folder itself. A
 * link reports the press before the click, so that the owner can start reading the folder early.
 */
import { paths } from "desktop-shell/page";
import { FolderOpen } from "lucide-react";
import { Fragment } from "react";
import {
	Breadcrumb,
	BreadcrumbItem,
	BreadcrumbLink,
	BreadcrumbList,
	BreadcrumbPage,
	BreadcrumbSeparator,
} from "../../../ui/breadcrumb.tsx";

interface FolderBreadcrumbProps {
	projectFolder: string;
	folder: string;
	onPress(folder: string): void;
	onBrowse(folder: string): void;
}

/** Where the browsed folder lies in the project. */
export function FolderBreadcrumb({ projectFolder, folder, onPress, onBrowse }: FolderBreadcrumbProps) {
	// For the project folder itself the split leaves one empty string, which the filter removes;
	// only "Project" remains.
	const names = paths.relative(projectFolder, folder).split("/").filter(Boolean);
	return (
		<Breadcrumb className="px-2 py-1">
			<BreadcrumbList>
				{["Project", ...names].map((name, index) => {
					// "Project" shifts the indexes by one: with names "assets" and "rocks", index
					// 0 is the project folder and index 1 is "assets".
					const path = paths.join(projectFolder, ...names.slice(0, index));
					const isLast = index === names.length;
					return (
						<Fragment key={path}>
							{index > 0 && <BreadcrumbSeparator />}
							<BreadcrumbItem>
								{(index === 0 || !isLast) && <FolderOpen className="mr-0.5 size-4 shrink-0" aria-hidden />}
								<BreadcrumbLink onPointerDown={() => onPress(path)} onClick={() => onBrowse(path)}>
									{isLast ? <BreadcrumbPage>{name}</BreadcrumbPage> : name}
								</BreadcrumbLink>
							</BreadcrumbItem>
						</Fragment>
					);
				})}
			</BreadcrumbList>
		</Breadcrumb>
	);
}
