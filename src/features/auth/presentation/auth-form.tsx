/*
 * Renders the fields of one form from the shared field definitions and wires them to the flow.
 * Texts and faults live in the flow: a keystroke goes to edit, and the new value returns with the
 * next render. Only whether a password is readable is kept in the field itself. Enter walks
 * through the inputs in their order on the page, and a submit, by key or by button, ends in
 * onSubmit.
 */
import AlternateEmailIcon from '@mui/icons-material/AlternateEmail';
import BadgeIcon from '@mui/icons-material/Badge';
import KeyIcon from '@mui/icons-material/Key';
import LockIcon from '@mui/icons-material/Lock';
import PhoneIcon from '@mui/icons-material/Phone';
import VisibilityIcon from '@mui/icons-material/Visibility';
import VisibilityOffIcon from '@mui/icons-material/VisibilityOff';
import Box from '@mui/material/Box';
import FormHelperText from '@mui/material/FormHelperText';
import IconButton from '@mui/material/IconButton';
import InputAdornment from '@mui/material/InputAdornment';
import OutlinedInput from '@mui/material/OutlinedInput';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { type ComponentType, type KeyboardEvent, type ReactNode, useState } from 'react';
import { type AuthFieldKey, type AuthFieldKind, type AuthFormName, authFields, authForms } from './auth-fields';
import type { AuthFlow } from './auth-flow';

interface AuthFormProps {
  readonly flow: AuthFlow;
  readonly form: AuthFormName;
  readonly onSubmit: () => Promise<void>;
  /** The form's buttons. */
  readonly children: ReactNode;
}

/** The fields of one form as one group, so that the browser fills in and keeps its credentials together. */
export function AuthForm({ flow, form, onSubmit, children }: AuthFormProps) {
  // The order of the keys is the order on the page, and it also decides which field counts as the
  // last.
  const keys = authForms[form];
  return (
    <Box
      component="form"
      noValidate
      sx={{ display: 'flex', flexDirection: 'column', gap: 2 }}
      onKeyDown={moveToNextField}
      onSubmit={(event) => {
        // Without this the browser would send the form itself and load the page anew.
        event.preventDefault();
        // Nobody waits for the promise: the flow reports the outcome through its own state.
        void onSubmit();
      }}
    >
      {keys.map((key) => (
        <AuthField key={key} field={key} flow={flow} isLast={key === keys.at(-1)} />
      ))}
      {children}
    </Box>
  );
}

/** Enter leads through the fields; only the last one submits. */
function moveToNextField(event: KeyboardEvent<HTMLFormElement>): void {
  // Enter on a button, such as the one that reveals a password, is left to the button.
  if (event.key !== 'Enter' || !(event.target instanceof HTMLInputElement)) return;
  const inputs = [...event.currentTarget.querySelectorAll('input')];
  // With two inputs, Enter in the first finds index 1 and moves there; in the second, index 2 is
  // undefined and the browser goes on to submit the form.
  const next = inputs[inputs.indexOf(event.target) + 1];
  if (!next) return;
  // Keeps the browser from submitting while there is still a field to go to.
  event.preventDefault();
  next.focus();
}

const icons: Readonly<Record<AuthFieldKind, ComponentType<{ fontSize: 'small' }>>> = {
  email: AlternateEmailIcon,
  password: LockIcon,
  name: BadgeIcon,
  phone: PhoneIcon,
  token: KeyIcon,
};

/**
 * Chooses the on-screen keyboard only. Unlike the input type, it neither checks nor changes the
 * text.
 */
const keyboards: Readonly<Record<AuthFieldKind, 'email' | 'tel' | 'text'>> = {
  email: 'email',
  password: 'text',
  name: 'text',
  phone: 'tel',
  token: 'text',
};

/**
 * The field key serves as the id of the input, ties the label to it and names its fault text, so a
 * field may appear only once on a page.
 */
function AuthField({ field, flow, isLast }: { field: AuthFieldKey; flow: AuthFlow; isLast: boolean }) {
  // Belongs to the mounted field: a password starts hidden, and wiping its text after an attempt
  // does not hide the field again.
  const [isShown, setShown] = useState(false);
  const { kind, label, hint, autoComplete = 'off' } = authFields[field];
  const fault = flow.faults[field];
  const Icon = icons[kind];
  const isPassword = kind === 'password';
  // Passwords and tokens must arrive letter by letter, so correction and spell checking are off.
  // This matters for a password too, since a revealed one is an ordinary text input.
  const isPlain = isPassword || kind === 'token';
  return (
    <Box>
      <Typography
        component="label"
        htmlFor={field}
        variant="caption"
        sx={{ display: 'block', mb: 0.5, fontWeight: 700 }}
      >
        {label}
      </Typography>
      <OutlinedInput
        id={field}
        fullWidth
        value={flow.texts[field]}
        onChange={(event) => flow.edit(field, event.target.value)}
        placeholder={hint}
        error={fault !== undefined}
        // Not type "email": the browser would trim and judge the text itself.
        type={isPassword && !isShown ? 'password' : 'text'}
        autoComplete={autoComplete}
        inputProps={{
          'data-testid': field,
          'aria-describedby': fault && `${field}-fault`,
          inputMode: keyboards[kind],
          enterKeyHint: isLast ? 'done' : 'next',
          autoCapitalize: kind === 'name' ? 'words' : 'none',
          autoCorrect: isPlain ? 'off' : 'on',
          spellCheck: !isPlain,
        }}
        startAdornment={
          <InputAdornment position="start" sx={{ color: 'text.secondary' }}>
            <Icon fontSize="small" />
          </InputAdornment>
        }
        endAdornment={isPassword && <ShowPasswordButton isShown={isShown} toggle={() => setShown(!isShown)} />}
      />
      {fault && (
        <FormHelperText id={`${field}-fault`} error>
          {fault}
        </FormHelperText>
      )}
    </Box>
  );
}

function ShowPasswordButton({ isShown, toggle }: { isShown: boolean; toggle: () => void }) {
  // Names the action, not the state, and doubles as the accessible name of the icon. The button
  // does not submit the form, because MUI gives its buttons the type "button" by default.
  const title = isShown ? 'Скрыть пароль' : 'Показать пароль';
  return (
    <Tooltip title={title}>
      <IconButton edge="end" aria-label={title} onClick={toggle}>
        {isShown ? <VisibilityOffIcon /> : <VisibilityIcon />}
      </IconButton>
    </Tooltip>
  );
}
