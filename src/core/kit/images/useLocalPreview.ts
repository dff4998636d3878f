import { onBeforeUnmount, ref } from "vue";

/** Shows a picked file before it is stored. The browser's copy is let go with the next one. */
export function useLocalPreview() {
  const preview = ref("");

  function release() {
    if (preview.value) URL.revokeObjectURL(preview.value);
    preview.value = "";
  }
  function show(file: File) {
    release();
    preview.value = URL.createObjectURL(file);
  }

  onBeforeUnmount(release);
  return { preview, show, release };
}
