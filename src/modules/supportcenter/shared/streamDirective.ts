import type { Directive } from "vue";

/** `<video v-stream="stream">`: streams are no attributes. */
export const vStream: Directive<HTMLMediaElement, MediaStream | undefined> = (element, { value }) => {
  if (element.srcObject !== (value ?? null)) element.srcObject = value ?? null;
};
