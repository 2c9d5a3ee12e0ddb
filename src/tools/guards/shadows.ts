/*
 * Exact names keep the two generators apart: a cascaded one fails `isShadowGenerator`.
 */
import type { CascadedShadowGenerator, ShadowGenerator } from "korvale";
import { ofClass } from "./class-name.ts";

export const isShadowGenerator = ofClass<ShadowGenerator>("ShadowGenerator");
export const isCascadedShadowGenerator = ofClass<CascadedShadowGenerator>("CascadedShadowGenerator");
