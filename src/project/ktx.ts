import { paths } from "desktop-shell/page";

/** Images that the compressors take. */
export const ktxSupportedextensions = [".png", ".jpg", ".jpeg", ".bmp"];

/** Extensions of the variants that PVRTexTool makes. */
export const allKtxFormats = ["-astc.ktx", "-dxt.ktx", "-pvrtc.ktx", "-etc1.ktx", "-etc2.ktx"] as const;
export type KtxFormat = (typeof allKtxFormats)[number];

export const isCompressible = (path: string) => ktxSupportedextensions.includes(paths.extname(path).toLowerCase());

const withoutExtension = (path: string) => path.slice(0, path.length - paths.extname(path).length);

export const getKtxCompressedTextureFilename = (path: string, format: string) => `${withoutExtension(path)}${format}`;
export const getKtx2CompressedTextureFilename = (path: string) => `${withoutExtension(path)}.ktx2`;
