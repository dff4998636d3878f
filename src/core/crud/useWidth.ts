import { onBeforeUnmount, onMounted, type Ref, ref } from "vue";

/**
 * The width of an element that is in sight; until the browser has laid it out, that of the window. Asked for any
 * earlier, the whole page would be laid out twice.
 */
export function useWidth(element: Readonly<Ref<HTMLElement | null>>): Readonly<Ref<number>> {
  const width = ref(globalThis.innerWidth);
  const measure = () => (width.value = element.value?.offsetWidth || width.value);
  const observer = globalThis.ResizeObserver && new ResizeObserver(measure);
  onMounted(() => element.value && observer?.observe(element.value));
  onBeforeUnmount(() => observer?.disconnect());
  return width;
}
