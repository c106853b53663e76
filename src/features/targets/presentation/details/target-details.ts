/*
 * Joins the opened target, its readings and its tuning into one object, and ties that object to
 * the life of a React component. Commands given by hand pass through it, so that old sensor values
 * are dropped and new ones read afterwards.
 */
import { useEffect, useState } from 'react';
import { useNotifier } from '@/core/state';
import type { TargetCommands } from '../../hardware/application/operations/hub-targets';
import type { TargetHub } from '../../hardware/application/target-hub';
import { OpenedTarget, type TargetAccess } from './opened-target';
import { TargetReadings } from './target-readings';
import { TargetTuning } from './target-tuning';

/** What a sheet and the dialogs over it know of one target. */
export class TargetDetails {
  readonly target: OpenedTarget;
  readonly readings: TargetReadings;
  readonly tuning: TargetTuning;

  constructor(hub: TargetHub, address: number, access: TargetAccess) {
    this.target = new OpenedTarget(hub, address, access);
    this.readings = new TargetReadings(this.target);
    this.tuning = new TargetTuning(this.target, this.readings);
  }

  open(): () => void {
    // The readings open last because they ask at once, and their refresh gives up while the target
    // is not open.
    const endings = [this.target.open(), this.tuning.open(), this.readings.open()];
    return () => {
      for (const end of endings) end();
    };
  }

  /** Has the target do something at once, and shows how it is afterwards. */
  async control(work: (commands: TargetCommands) => Promise<void>): Promise<void> {
    await this.target.perform(async () => {
      await work(this.target.hub.targets.commands);
      // Done while the target still counts as busy, so an answer from before the command cannot be
      // shown as the state after it.
      this.readings.forgetSensors();
    });
    // Must follow the end of perform, since a refresh returns without asking while the target is
    // busy.
    await this.readings.refresh();
  }

  async stop(): Promise<void> {
    await this.target.stop();
    this.readings.forgetSensors();
    await this.readings.refresh();
  }
}

export function useOpenedDetails(hub: TargetHub, address: number, access: TargetAccess): TargetDetails {
  // Made once per mount: a later change of hub, address or access does not replace the object.
  const [details] = useState(() => new TargetDetails(hub, address, access));
  useEffect(() => details.open(), [details]);
  return useDetails(details);
}

/** Redraws with every change of them. */
export function useDetails(details: TargetDetails): TargetDetails {
  useNotifier(details.target);
  useNotifier(details.readings);
  useNotifier(details.tuning);
  return details;
}
