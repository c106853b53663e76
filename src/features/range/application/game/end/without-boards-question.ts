/** The board may come back, and its game go on: that is lost when the operator does not wait. */
export const withoutBoardsQuestion = {
  title: 'Завершить игру без платы?',
  text: 'Связи с платой нет. В результат войдут выстрелы, которые уже записаны. Когда плата появится, мы её заблокируем.',
  cancel: 'Ждать плату',
  confirm: 'Завершить игру',
  confirmTestId: 'confirm-end-without-board',
  destructive: true,
} as const;
