import { computed, inject, ref, unref, watch, type Ref } from "vue";
import { DIALOG_OPEN, FORM_DISABLED } from "./formFields";
import type { FieldProps } from "./useFormField";
import { buildValidationRules, checkRules, firstMessages } from "./validation";

/** The state of a control, for those who read it from outside. */
export interface FieldData {
  id: string;
  validationMsg: string[];
  /** The field was validated once, and is from now on at every change. */
  validationFired: boolean;
  isFocused: boolean;
}

interface Checks {
  checkedValue: (value: unknown) => unknown;
  ownCheck?: () => string | undefined;
  publish: (value: unknown) => void;
}

/** The value of a field, and its validation. */
export function useFieldValue<Value>(
  props: FieldProps & { modelValue?: Value },
  data: FieldData,
  { checkedValue, ownCheck, publish }: Checks,
) {
  // The shown value, which is correct even if the owner updates its own late, or never.
  const current = ref(props.modelValue) as Ref<Value | undefined>;
  watch(
    () => props.modelValue,
    (value) => {
      current.value = value;
    },
    { flush: "sync" },
  );
  let changed = false;

  // Provided by the view around the field: false locks all fields of a read-only record.
  const isViewEditing = inject<Ref<boolean> | boolean>("formViewEditing", true);
  const isReadOnly = computed(() => Boolean(props.readonly || props.readOnly || unref(isViewEditing) === false));
  const isFormDisabled = inject(FORM_DISABLED, undefined);
  const isDisabled = computed(() => Boolean(props.disabled || isFormDisabled?.value));
  const isLocked = computed(() => isDisabled.value || isReadOnly.value);
  const isDialogOpen = inject(DIALOG_OPEN, undefined);
  const isExempt = () => isLocked.value || props.visible === false || isDialogOpen?.value === false;
  const validationRules = computed(() => buildValidationRules(props.validations, props.caption));
  const isWrong = ref(false);

  const setEditorValid = (valid: boolean) => {
    isWrong.value = !valid;
  };
  const getEditorValue = () => checkedValue(current.value);

  function brokenRules(): string[] {
    if (isExempt()) return [];
    const own = ownCheck?.();
    return own ? [own] : checkRules(validationRules.value, getEditorValue());
  }

  function validate(): string[] {
    data.validationFired = true;
    changed = false;
    data.validationMsg = brokenRules();
    setEditorValid(data.validationMsg.length === 0);
    return data.validationMsg;
  }

  function validateLegacy(): string[] {
    data.validationMsg = isExempt() ? [] : firstMessages(props.validations, getEditorValue(), props.caption);
    return data.validationMsg;
  }

  /** Validates when the user leaves the field. */
  const checkTyped = () => void ((changed || ownCheck?.()) && validate());

  // Validate again when the value changes from outside, so that the old message disappears.
  watch(current, () => isWrong.value && validate());

  function reset() {
    changed = false;
    data.validationFired = false;
    data.validationMsg = [];
    setEditorValid(true);
  }

  watch(
    () => isDialogOpen?.value,
    (isOpen) => isOpen === false && reset(),
  );

  function updateValue(value: Value) {
    current.value = value;
    changed = true;
    publish(value);
    if (data.validationFired) validate();
  }

  return {
    current,
    isReadOnly,
    isDisabled,
    isLocked,
    isWrong,
    validationRules,
    checkTyped,
    methods: { updateValue, validate, validateLegacy, reset, getEditorValue, setEditorValid },
  };
}
