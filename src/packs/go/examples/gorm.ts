import type { DataWriter } from '../../example-contract.ts'
import { camel, pascal } from '../../example-text.ts'
import { block, goFile, MODULE } from './app.ts'

const GORM = 'gorm.io/gorm'

export const gorm: DataWriter = {
  name: 'GORM',
  files(models) {
    const structs = models.flatMap(({ name, fields }) =>
      block(`type ${name} struct`, ['gorm.Model', ...fields.map((field) => `${pascal(field)} string`)]),
    )
    return new Map([
      ['internal/models/models.go', goFile('models', [GORM], structs)],
      ['internal/db/db.go', goFile('db', [GORM], ['var DB *gorm.DB'])],
    ])
  },
  imports: () => [`${MODULE}/internal/db`, `${MODULE}/internal/models`],
  write: ({ name }, verb) =>
    verb === 'insert'
      ? `db.DB.Create(&models.${name}{})`
      : `db.DB.Model(&models.${name}{}).Where("id = ?", payload["id"]).Updates(payload)`,
  read: ({ name }) => `db.DB.Find(&[]models.${name}{})`,
  edit({ name }, field) {
    const row = camel(name)
    return [
      `var ${row} models.${name}`,
      `db.DB.First(&${row}, payload["id"])`,
      `${row}.${pascal(field)} = "0"`,
      `db.DB.Save(&${row})`,
    ]
  },
}
