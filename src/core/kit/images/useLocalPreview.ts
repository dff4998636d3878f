import { onBeforeUnmount, ref } from "vue";

/** A local preview of a chosen file; its object URL is revoked with the next one. */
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
