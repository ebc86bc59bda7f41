import { Account } from '../../account/sign-in/account.ts'
import { AccountError } from '../../account/sign-in/account-error.ts'
import { Refusal } from '../../base/refusal.ts'

export async function account(): Promise<void> {
  const { person, offline } = await status()
  if (!person) return console.log('Not signed in. Open Quillo to sign in.')
  console.log(`${person.firstName} ${person.lastName} <${person.email}>`)
  if (offline) console.log('(offline: this is the last state Quillo saw)')
}

async function status() {
  try {
    return await new Account().status()
  } catch (error) {
    throw error instanceof AccountError ? new Refusal(error.message) : error
  }
}
