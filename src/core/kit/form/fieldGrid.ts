import { computed, provide, type Ref } from "vue";
import { cssLength } from "../lengths";
import { usePhone } from "../phone";
import { computeResponsiveColumns, gridTemplate, positive } from "./columns";

interface GridProps {
  minColWidth?: number | string;
  gap?: string | number;
}

/** The style of a grid of fields. The fields inside are told the number of columns. */
export function useFieldGrid(
  element: Ref<HTMLElement | null | undefined>,
  props: GridProps,
  colCount: () => unknown,
  defaultMinWidth?: () => number | undefined,
) {
  const isPhone = usePhone();
  const minWidth = computed(() => positive(props.minColWidth) ?? defaultMinWidth?.() ?? (isPhone.value ? 320 : 160));
  const columns = computeResponsiveColumns(element, colCount, minWidth, () => props.gap);
  provide("formGridCols", columns);
  return computed(() => ({
    gridTemplateColumns: gridTemplate(columns.value, minWidth.value),
    columnGap: cssLength(props.gap),
  }));
}
