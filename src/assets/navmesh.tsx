import { Route } from "lucide-react";
import type { AssetKind } from "./kind.ts";
import { icon } from "./pictures/pictures.tsx";

export const navmesh: AssetKind = {
	Picture: icon(Route, { className: "rounded-lg ring-2 ring-orange-500 ring-inset" }),
	open: { tab: { title: "NavMesh Editor", neighborId: "inspector", load: () => import("../editor/layout/navmesh/editor.tsx") } },
};
