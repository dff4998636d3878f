import { computed, inject, onBeforeUnmount, reactive, ref, useAttrs, unref, useId, watch, type Ref } from "vue";
import { cssLength } from "../lengths";
import { DIALOG_OPEN, REGISTER_INPUT, UNREGISTER_INPUT, type FormField, type RegisterInput } from "./formFields";
import { buildValidationRules, checkRules, entriesOf, firstMessages, type Validations } from "./validation";

/** What every editing control takes. */
export interface FieldProps {
  caption?: string;
  validations?: Validations;
  disabled?: boolean;
  readonly?: boolean;
  readOnly?: boolean;
  helpMessage?: string;
  helpTitle?: string;
  width?: string | number;
  height?: string | number;
  visible?: boolean;
}

/** What every editing control emits. */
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
  /** The value that the checks see, where it is not the published one. */
  checkedValue?: (value: unknown) => unknown;
  /** What is wrong with the text typed, before any rule is asked. */
  ownCheck?: () => string | undefined;
  /** Makes the typed text a value, for who saves without leaving the field. */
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
  const attrs = useAttrs();
  const data = reactive({
    id: `f-${useId()}`,
    validationMsg: [] as string[],
    validationFired: false,
    isFocused: false,
  });

  // The shown value: also right where the owner takes the new one late, or not at all.
  const current = ref(props.modelValue) as Ref<Value | undefined>;
  watch(
    () => props.modelValue,
    (value) => {
      current.value = value;
    },
    { flush: "sync" },
  );
  let changed = false;

  // A view that shows its record without editing it locks all its fields.
  const isViewEditing = inject<Ref<boolean> | boolean>("formViewEditing", true);
  const isReadOnly = computed(() => Boolean(props.readonly || props.readOnly || unref(isViewEditing) === false));
  const isLocked = computed(() => Boolean(props.disabled || isReadOnly.value));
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

  // A value from outside (another record, a lookup that filled the form) takes the complaint about the old one away.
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
    send("update:modelValue", value);
    if (data.validationFired) validate();
  }

  const field: FormField = {
    get caption() {
      return props.caption;
    },
    validate,
    reset,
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
      if (changed || ownCheck?.()) validate();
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

  const isRequired = computed(() =>
    entriesOf(props.validations).some((rule) => rule.required || rule.type === "required"),
  );
  const errorId = `${data.id}-error`;

  const computedProps = reactive({
    isRequired,
    inputStyle: computed(() => ({ width: cssLength(props.width), height: cssLength(props.height) })),
    /** For the frame around the editor. */
    frame: computed(() => ({
      class: attrs.class,
      style: [{ width: cssLength(props.width) }, attrs.style as object],
      inputId: data.id,
      errorId,
      caption: props.caption,
      isRequired: isRequired.value,
      helpTitle: props.helpTitle,
      helpMessage: props.helpMessage,
      messages: data.validationMsg,
      wrong: isWrong.value,
      visible: props.visible !== false,
    })),
    /** For the editor itself: its name for a screen reader, its state, and all attributes that the control does not name. */
    editor: computed(() => {
      const { class: _class, style: _style, ...others } = attrs;
      return {
        ...others,
        id: data.id,
        disabled: props.disabled,
        readonly: isReadOnly.value,
        "aria-description": props.helpMessage,
        "aria-required": isRequired.value || undefined,
        "aria-invalid": isWrong.value || undefined,
        "aria-describedby": data.validationMsg.length ? errorId : undefined,
        onKeyup: events.keyup,
        onKeypress: events.keypress,
      };
    }),
  });

  const focus = () => editorRef.value?.focus();
  return {
    data,
    current,
    isLocked,
    computedProps,
    validationRules,
    events,
    methods: {
      updateValue,
      validate,
      validateLegacy,
      reset,
      settle: field.settle!,
      getEditorValue,
      setEditorValid,
      focus,
    },
  };
}
