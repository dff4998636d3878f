/** Labels can be printed in a new company from the first day on. */
import type { Sample } from "../../core/samples/samples.ts";
import { addLabelModels } from "./labelModels.ts";

const sample: Sample = (context) => addLabelModels(context);
export default sample;
