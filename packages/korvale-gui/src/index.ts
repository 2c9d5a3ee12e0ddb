// Menus and displays that lie over a scene: a tree of controls, drawn into a texture that fills the view.
// To add a control: a class in controls/ with its `fields`, `measure` and `paint`, registered under its name.

export { AdvancedDynamicTexture } from "./advancedDynamicTexture.ts";
export { Button } from "./controls/button.ts";
export { Column, Container, Row } from "./controls/container.ts";
export { type Box, Control, type FieldMeaning, type Length } from "./controls/control.ts";
export { Image } from "./controls/image.ts";
export { Text } from "./controls/text.ts";
