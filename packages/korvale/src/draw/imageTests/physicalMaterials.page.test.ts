/*
 * Registers the picture tests for the cases named `physicalMaterials`.
 */
import { testPictureCases } from "../../../../../tests/support/picture-cases.ts";

testPictureCases("physicalMaterials");
