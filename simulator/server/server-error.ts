/** A refusal as the protocol knows it: an HTTP status, a code for the client, a Russian text for the person. */
export class ServerError extends Error {
  readonly status: number;
  readonly code: string;
  readonly details: object;

  constructor(status: number, code: string, message: string, details: object = {}) {
    super(message);
    this.name = 'ServerError';
    this.status = status;
    this.code = code;
    this.details = details;
  }
}

export function refuse(status: number, code: string, message: string, details?: object): never {
  throw new ServerError(status, code, message, details);
}

/** 400 "bad_request"; `field` names what was wrong, for the developer who reads the request log. */
export function refuseField(field: string, problem = 'invalid'): never {
  throw new ServerError(400, 'bad_request', 'Некорректный запрос.', { field, problem });
}
