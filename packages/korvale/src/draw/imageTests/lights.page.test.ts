/*
 * Registers the image tests of the subject "lights".
 */
import { testImageCases } from "../../../../../tests/support/image-cases.ts";

testImageCases("lights");
