/*
 * Puts two messages before somebody who leaves targets running: a question that resolves to a yes
 * or no, and a notice that is opened without being awaited. In both the caller supplies the
 * variable text, and the wording around it is fixed.
 */
import Button from '@mui/material/Button';
import { confirmDialog, DialogFrame, openSheet } from '@/core/ui';

/** For whoever leaves targets that go on without the console. */
export const targetsLeavingNotice = {
  ask: (text: string): Promise<boolean> =>
    confirmDialog({
      testId: 'targets-leaving',
      title: 'Оставить мишени без присмотра?',
      text,
      cancel: 'Остаться',
      cancelTestId: 'targets-leaving-stay',
      confirm: 'Уйти',
      confirmTestId: 'targets-leaving-leave',
      destructive: true,
    }),

  /** Stays until somebody has read it, whatever the screens below it do. */
  tell(text: string): void {
    void openSheet<void>((close) => <LeftMoving text={text} onClose={close} />, { lastsWith: 'console' });
  },
};

/**
 * With dismissible off, the button is what calls onClose. The advice about the power follows the
 * caller's text after a space, so that text must be a finished sentence.
 */
function LeftMoving({ text, onClose }: { readonly text: string; readonly onClose: () => void }) {
  return (
    <DialogFrame
      testId="targets-left"
      title="Мишени остались без присмотра"
      dismissible={false}
      actions={
        <Button variant="contained" onClick={() => onClose()}>
          Понятно
        </Button>
      }
    >
      {`${text} Если в «Управление» уже не попасть, выключите питание мишеней.`}
    </DialogFrame>
  );
}
