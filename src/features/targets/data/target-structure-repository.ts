/*
 * Reads and changes the target structure of one organization and location through authorized
 * server calls. The scope given at construction goes along with each request. Only `bind` inspects
 * the answer to a change: it compares the server's echo with what was sent.
 */
import type { RangeServerCalls } from '@/core/api';
import { FormatError } from '@/core/errors';
import { type Family, Fields, resolutionFamily } from '@/core/json';
import { TargetLayout, type TargetLayoutTemplate } from '@/features/range/domain';
import type { TargetHardwareBinding } from '../domain/hardware-binding';

export interface StructureScope {
  readonly organization_id: string;
  readonly location_id: string;
}

/**
 * Puts the parent in front of the names of nested keys: `hardware_uid` becomes
 * `binding.hardware_uid`, while `binding` itself stays as it is.
 */
const echoFamily: Family = { ...resolutionFamily, nameOf: (key) => (key === 'binding' ? key : `binding.${key}`) };

/** The structure of one location's targets on the range server. */
export class TargetStructureRepository {
  private readonly server: RangeServerCalls;
  private readonly scope: StructureScope;

  constructor(server: RangeServerCalls, scope: StructureScope) {
    this.server = server;
    this.scope = scope;
  }

  async layout(): Promise<TargetLayout> {
    const { data } = await this.server.authorizedGet('target.layout', { ...this.scope });
    return TargetLayout.fromJson(data);
  }

  async createDefault(template: TargetLayoutTemplate): Promise<void> {
    await this.server.authorizedPost('target.layout.createDefault', { ...this.scope, ...template.toJson() });
  }

  async bind(binding: TargetHardwareBinding): Promise<void> {
    const sent = binding.toJson();
    const { data } = await this.server.authorizedPost('target.hardware.bind', { ...this.scope, ...sent });
    const echo = new Fields(data, echoFamily, 'data').object('binding');
    // Each field sent must come back with the same value, numbers read as integers and the others
    // as text. Additional fields in the echo are not compared.
    const isSame = Object.entries(sent).every(([key, value]) =>
      typeof value === 'number' ? echo.int(key) === value : echo.text(key) === value,
    );
    if (!isSame) throw new FormatError('Server returned a different target hardware binding.');
  }
}
