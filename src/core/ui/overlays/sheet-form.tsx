/*
 * Puts text fields in a bottom sheet whose footer holds the save button. `useSaving` supplies the
 * busy flag, the last error and the function that runs the work. The button and, where allowed,
 * the keyboard's action key both end in `submit`, which checks, hides the keyboard and starts
 * saving. While that runs, the busy flag locks the sheet and reaches the fields and the footer;
 * input in the fields calls `forgetError`.
 */
import KeyboardHideIcon from '@mui/icons-material/KeyboardHide';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import IconButton from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';
import { type FocusEvent, type KeyboardEvent, type ReactElement, type ReactNode, useEffect, useRef } from 'react';
import { ProgressButton } from '../buttons';
import { StatusBanner } from '../cards';
import { FormFields } from '../form-fields';
import { hideKeyboard, useKeyboardShown } from '../hooks';
import { type Saving, useSaving } from '../saving';
import { useTextScale } from '../text-scale';
import { useOverlay } from './overlay-host';
import { Sheet } from './sheet';

interface SheetFormTestIds {
  readonly sheet?: string;
  readonly close?: string;
  readonly scroll?: string;
  readonly footer?: string;
  readonly error?: string;
  readonly hideKeyboard?: string;
  readonly save?: string;
  readonly progress?: string;
  readonly cancel?: string;
}

interface SheetFormProps extends Saving {
  readonly testIds: SheetFormTestIds;
  readonly icon?: ReactElement;
  readonly title: string;
  /** Gives way to the keyboard. */
  readonly subtitle?: string;
  /**
   * Left out, it reaches the sheet as undefined, so the sheet's own default of 0.94 applies.
   */
  readonly maxHeight?: number;
  readonly save: string;
  /** Beside the keyboard of a narrow screen. */
  readonly saveShort?: string;
  /** Without it a ring takes the place of the button's text. */
  readonly busyLabel?: string;
  readonly saveIcon?: ReactElement;
  /** The button's height when the operator reads large text. */
  readonly largeSave?: number;
  /**
   * False disables the button and also makes the action key in the last field merely close the
   * keyboard, so neither way can submit.
   */
  readonly canSave?: boolean;
  /** Marks what is wrong in the fields; false: nothing is saved. */
  readonly check?: () => boolean;
  /**
   * The button is shown only while the keyboard is away.
   */
  readonly cancel?: boolean;
  /** The keyboard's action key saves from the last field; without this it only closes the keyboard. */
  readonly savesFromKeyboard?: boolean;
  /** A tap outside closes it. */
  readonly dismissible?: boolean;
  readonly children: ReactNode;
}

/** A sheet with text fields that saves by itself. It keeps the field in sight that is being written in. */
export function SheetForm({
  testIds,
  canSave = true,
  check = () => true,
  dismissible = false,
  ...props
}: SheetFormProps) {
  // This `save` is the function that runs the work; `props.save` is the button's label.
  const { busy, error, save, forgetError } = useSaving(props);
  const isTyping = useKeyboardShown();
  const form = useRef<HTMLFieldSetElement>(null);
  // Focus comes before the keyboard has taken its room, so the field is revealed once more when
  // the keyboard appears. Moving between fields with the keyboard already open leaves `isTyping`
  // unchanged; `onFocus` covers that case.
  useEffect(() => {
    const field = document.activeElement;
    if (isTyping && field && form.current?.contains(field)) reveal(field);
  }, [isTyping]);
  const submit = () => {
    // Checked first, so that a refusal leaves the keyboard open and starts no work.
    if (!check()) return;
    hideKeyboard();
    void save();
  };
  return (
    <Sheet
      testId={testIds.sheet}
      closeTestId={testIds.close}
      scrollTestId={testIds.scroll}
      footerTestId={testIds.footer}
      icon={props.icon}
      title={props.title}
      subtitle={isTyping ? undefined : props.subtitle}
      maxHeight={props.maxHeight}
      barrier={0.7}
      dismissible={dismissible}
      locked={busy}
      footer={
        <Footer
          {...props}
          testIds={testIds}
          isTyping={isTyping}
          busy={busy}
          error={error}
          disabled={!canSave}
          onSubmit={submit}
        />
      }
    >
      <FormFields
        ref={form}
        busy={busy}
        onInput={forgetError}
        onFocus={(event: FocusEvent) => reveal(event.target)}
        onKeyDown={(event) => leadThroughFields(event, props.savesFromKeyboard && canSave ? submit : hideKeyboard)}
        onTouchMove={hideKeyboard}
      >
        {props.children}
      </FormFields>
    </Sheet>
  );
}

interface FooterProps
  extends Pick<SheetFormProps, 'testIds' | 'save' | 'saveShort' | 'busyLabel' | 'saveIcon' | 'largeSave' | 'cancel'> {
  readonly isTyping: boolean;
  readonly busy: boolean;
  readonly error?: string;
  readonly disabled: boolean;
  readonly onSubmit: () => void;
}

function Footer({ testIds, isTyping, busy, error, cancel, largeSave = 66, onSubmit, ...props }: FooterProps) {
  // Cancel closes the overlay without a result, so whoever awaits `openSheet` gets undefined.
  // Outside an overlay it does nothing.
  const overlay = useOverlay();
  const isLarge = useTextScale() > 1.3;
  // At 360 px with the keyboard open the short label is used, if there is one; at exactly 380 px
  // the full one stays.
  const isNarrow = isTyping && window.innerWidth < 380;
  // A text scale of 1.3 still gives 50; 1.5 gives `largeSave`. The button that hides the keyboard
  // takes this as its width too, which keeps it square.
  const height = isLarge ? largeSave : 50;
  return (
    <Box sx={{ display: 'flex', flexDirection: 'column', gap: 1 }}>
      <StatusBanner testId={testIds.error} text={error} error />
      <Box sx={{ display: 'flex', gap: 1 }}>
        {isTyping && (
          <Tooltip title="Скрыть клавиатуру">
            <IconButton
              data-testid={testIds.hideKeyboard}
              aria-label="Скрыть клавиатуру"
              disabled={busy}
              onClick={hideKeyboard}
              sx={{ width: height, height, border: 1, borderColor: 'divider', borderRadius: 1 }}
            >
              <KeyboardHideIcon />
            </IconButton>
          </Tooltip>
        )}
        <ProgressButton
          testId={testIds.save}
          ringTestId={testIds.progress}
          label={isNarrow && props.saveShort ? props.saveShort : props.save}
          busyLabel={props.busyLabel}
          icon={props.saveIcon}
          busy={busy}
          disabled={props.disabled}
          onClick={onSubmit}
          fullWidth
          sx={{ height }}
        />
      </Box>
      {cancel && !isTyping && (
        <Button data-testid={testIds.cancel} color="inherit" disabled={busy} onClick={() => overlay?.close()}>
          Отмена
        </Button>
      )}
    </Box>
  );
}

/** The keyboard's action key goes to the next field. */
function leadThroughFields(event: KeyboardEvent<HTMLFieldSetElement>, afterLast: () => void): void {
  const { target, currentTarget } = event;
  // Enter on a button inside the form keeps its usual effect. In a textarea it moves on as well,
  // so it adds no line break there.
  if (event.key !== 'Enter' || !(target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement)) return;
  event.preventDefault();
  // A multiline Material UI field carries a hidden textarea for measuring its height; without the
  // exclusion, focus could go there.
  const fields = [...currentTarget.querySelectorAll<HTMLElement>('input, textarea:not([aria-hidden])')];
  // With three fields, the first (index 0) leads to index 1; the last looks up index 3, finds
  // nothing and runs `afterLast`.
  const next = fields[fields.indexOf(target) + 1];
  if (next) next.focus();
  else afterLast();
}

/**
 * Waits for the next frame, so that pending changes to the layout can go in first. With `nearest`,
 * a field already in full view does not move.
 */
function reveal(field: Element): void {
  requestAnimationFrame(() => field.scrollIntoView({ block: 'nearest', behavior: 'smooth' }));
}
