import { computed, inject, provide, type Ref, unref } from "vue";

/** Fields of an editor that only shows its values take no input, whatever the form around it allows. */
export function lockWhen(isLocked: () => boolean): void {
  const around = inject<Ref<boolean> | boolean>("formViewEditing", true);
  provide(
    "formViewEditing",
    computed(() => unref(around) !== false && !isLocked()),
  );
}
