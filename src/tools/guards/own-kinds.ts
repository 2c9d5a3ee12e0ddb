/**
 * The classes of the editor's own node kinds, by class name. They live in layers that the tools can't import,
 * so each adds itself where it is declared:
 *
 *     declare module "../../tools/guards/own-kinds.ts" {
 *         interface OwnKinds { SoundNode: SoundNode }
 *     }
 */
// biome-ignore lint/suspicious/noEmptyInterface: filled by the modules that declare the classes
export interface OwnKinds {}

/** The class declared there, or its base in programs that don't include the declaration. */
export type OwnKind<Name extends string, Base> = Name extends keyof OwnKinds ? OwnKinds[Name] : Base;
