import { inject, onBeforeUnmount, reactive, useAttrs, useId, type Ref } from "vue";
import { REGISTER_INPUT, UNREGISTER_INPUT, type FormField, type RegisterInput } from "./formFields";
import { useFieldAttributes } from "./useFieldAttributes";
import { type FieldData, useFieldValue } from "./useFieldValue";
import type { Validations } from "./validation";

/** Props of all editing controls. */
export interface FieldProps {
  caption?: string;
  validations?: Validations;
  disabled?: boolean;
  readonly?: boolean;
  readOnly?: boolean;
  helpMessage?: string;
  helpTitle?: string;
  /** Shown below a valid field: a doubt that does not prevent saving. */
  warning?: string;
  width?: string | number;
  height?: string | number;
  visible?: boolean;
}

/** Events of all editing controls. */
export interface FieldEmits {
  focus: [event: FocusEvent];
  focusIn: [event: FocusEvent];
  blur: [event: FocusEvent];
  focusOut: [event: FocusEvent];
  keyup: [event: KeyboardEvent];
  keypress: [event: KeyboardEvent];
  enterKey: [event: KeyboardEvent];
}

export interface Editor {
  focus: () => void;
  select?: () => void;
}

interface Options {
  /** The value to validate, if it differs from the published one. */
  checkedValue?: (value: unknown) => unknown;
  /** Error in the typed text, checked before all rules. */
  ownCheck?: () => string | undefined;
  /** Commits the typed text, for a save that does not leave the field. */
  settle?: () => void | Promise<void>;
}

/**
 * Caption, checks, focus and keys that all editing controls share. A changed field is checked when the user leaves it,
 * and from then on at every change, so that a message goes as soon as its cause does.
 */
export function useFormField<Value>(
  props: FieldProps & { modelValue?: Value },
  editorRef: Ref<Editor | null | undefined>,
  emit: (event: never, ...args: never[]) => void,
  { checkedValue = (value) => value, ownCheck, settle }: Options = {},
) {
  const send = emit as (event: string, ...args: unknown[]) => void;
  const data: FieldData = reactive({ id: `f-${useId()}`, validationMsg: [], validationFired: false, isFocused: false });
  const publish = (value: unknown) => send("update:modelValue", value);
  const value = useFieldValue<Value>(props, data, { checkedValue, ownCheck, publish });
  const { current, isLocked, validationRules, methods } = value;

  const attrs = useAttrs();
  const field: FormField = {
    get caption() {
      return props.caption;
    },
    label: attrs["aria-label"] as string | undefined,
    validate: methods.validate,
    reset: methods.reset,
    settle: () => (isLocked.value ? undefined : settle?.()),
    __formAlive: true,
  };
  inject<RegisterInput>(REGISTER_INPUT, null!)?.(field);
  const unregister = inject<RegisterInput>(UNREGISTER_INPUT, null!);
  onBeforeUnmount(() => {
    field.__formAlive = false;
    unregister?.(field);
  });

  const events = {
    onFocus(event: FocusEvent) {
      data.isFocused = true;
      send("focus", event);
      send("focusIn", event);
    },
    onBlur(event: FocusEvent) {
      data.isFocused = false;
      value.checkTyped();
      send("blur", event);
      send("focusOut", event);
    },
    keyup(event: KeyboardEvent) {
      send("keyup", event);
      if (event.key === "Enter") send("enterKey", event);
    },
    keypress(event: KeyboardEvent) {
      send("keypress", event);
    },
  };

  return {
    data,
    current,
    isLocked,
    computedProps: useFieldAttributes(props, { ...value, data, keys: events }),
    validationRules,
    events,
    methods: { ...methods, settle: field.settle!, focus: () => editorRef.value?.focus() },
  };
}
